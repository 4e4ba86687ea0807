import { createServer, request } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { networkInterfaces } from "node:os";
import { afterAll, beforeAll, expect, test } from "vitest";
import { FilteringProxy } from "./proxy.ts";

const seen: string[] = [];
const site = createServer(async (question, answer) => {
  let body = "";
  for await (const part of question) body += part;
  seen.push(
    `${question.method} ${question.headers.host}${question.url} ${body} ${question.headers["proxy-connection"]}`,
  );
  answer.writeHead(201, { "set-cookie": ["a=1", "b=2"] }).end("site");
});
let proxy: FilteringProxy;
let port = 0;
let sitePort = 0;

beforeAll(async () => {
  await new Promise<void>((done) => site.listen(0, done));
  sitePort = (site.address() as AddressInfo).port;
  proxy = new FilteringProxy({ "www.game.test": `127.0.0.1:${sitePort}` });
  port = await proxy.listen();
});
afterAll(() => {
  proxy.close();
  site.close();
});

const ask = (url: string, body = "") =>
  new Promise<{ status: number; cookies: string[] | undefined }>((done, fail) => {
    const { host } = new URL(url);
    const headers = { host, "proxy-connection": "keep-alive", "content-length": body.length };
    const question = request({ port, path: url, method: "POST", headers }, (answer) => {
      answer.resume();
      done({ status: answer.statusCode ?? 0, cookies: answer.headers["set-cookie"] });
    });
    question.on("error", fail);
    question.end(body);
  });

const tunnel = (place: string) =>
  new Promise<string>((done, fail) => {
    const socket = connect(port, "127.0.0.1", () =>
      socket.write(`CONNECT ${place} HTTP/1.1\r\nhost: ${place}\r\n\r\n`),
    );
    socket.once("data", (data) => {
      done(data.toString().split("\r\n")[0]!);
      socket.destroy();
    });
    socket.on("error", fail);
  });

test("the small game's names lead to it, whatever port they are asked for", async () => {
  expect(await ask("http://www.game.test/a?b", "hello")).toEqual({ status: 201, cookies: ["a=1", "b=2"] });
  expect(seen).toEqual(["POST www.game.test/a?b hello undefined"]);
  expect(await tunnel("www.game.test:443")).toBe("HTTP/1.1 200 OK");
});

const own = Object.values(networkInterfaces()).flatMap((all) => all?.map(({ address }) => address) ?? []);

test.each([
  "127.0.0.1",
  "localhost",
  "0.0.0.0",
  "[::1]",
  "[::]",
  "[::ffff:127.0.0.1]",
  "[::ffff:7f00:1]",
  "[::7f00:1]",
  "[64:ff9b::7f00:1]",
  "169.254.169.254",
  "192.168.1.1",
  "10.0.0.1",
  "clients2.google.com",
  ...own
    .filter((address) => !address.includes("%"))
    .map((address) => (address.includes(":") ? `[${address}]` : address)),
])("%s can't be reached", async (host) => {
  seen.length = 0;
  expect(await ask(`http://${host}:${sitePort}/`)).toMatchObject({ status: 502 });
  expect(await tunnel(`${host}:${sitePort}`)).toBe("HTTP/1.1 502 Bad Gateway");
  expect(seen).toEqual([]);
});
