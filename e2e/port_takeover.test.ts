// What a page of the app reveals to another user's program, and loads from it, if that program takes the port of the
// stopped host.
import { createServer } from "node:http";
import { text } from "node:stream/consumers";
import { expect, inject, onTestFinished, test } from "vitest";
import { startApp } from "./app.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

const appOptions = {
  browserOrWebSocketUrl: inject("sharedBrowserAddress"),
  settings: { kuvo_showCases: finishedTourIds },
};

/**
 * Starts a program on the port of this URL. It records all requests, and answers POST requests with what
 * `createResponse` returns for their path and body.
 */
async function startProgramOnPort(
  url: string,
  createResponse: (path: string, body: string) => Response | Promise<Response>,
) {
  const receivedRequests: string[] = [];
  const servers = ["127.0.0.1", "::1"].map((address) => {
    const server = createServer(async (request, response) => {
      const body = await text(request);
      receivedRequests.push(`${request.method} ${request.url} ${JSON.stringify(request.headers)} ${body}`);
      const answer = request.method === "POST" ? await createResponse(request.url!, body) : new Response();
      response.writeHead(answer.status).end(await answer.text());
    });
    server.on("upgrade", ({ url, headers }, socket) => {
      receivedRequests.push(`WebSocket ${url} ${JSON.stringify(headers)}`);
      socket.destroy();
    });
    // Not every computer has the IPv6 address.
    return server.on("error", () => undefined).listen(Number(new URL(url).port), address);
  });
  const end = async () => {
    for (const server of servers) {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    }
  };
  onTestFinished(end);
  return { receivedRequests, end };
}

const getStoredToken = () => localStorage.getItem("kuvo_token") ?? "";

test("never sends the token to a program that repeats an earlier proof, and keeps the browser signed in", async () => {
  const app = await startApp(appOptions);
  onTestFinished(app.end);
  const { page, context, url } = app;
  await page.getByRole("button", { name: "Browser", exact: true }).click();
  await page.locator(".k-picture canvas").first().waitFor();
  const proofResponse = context.waitForEvent("response", (response) => response.url().endsWith("/session/proof"));
  const widget = await context.newPage();
  await widget.goto(`${url}widgets`);
  const formerProof = await (await proofResponse).text();
  const token = await page.evaluate(getStoredToken);
  expect(token).toHaveLength(43);

  await app.killHost("SIGKILL");
  const { receivedRequests, end } = await startProgramOnPort(url, () => new Response(formerProof));
  // Waits until the client, its picture connection and the widget have all tried to reconnect.
  await expect.poll(() => receivedRequests.length, { timeout: maxWaitMs }).toBeGreaterThan(8);
  expect(receivedRequests.filter((line) => line.includes(token) || line.startsWith("WebSocket"))).toEqual([]);
  await end();

  await Promise.all([page.waitForEvent("load"), app.startHostAgain()]);
  await page.locator(".k-picture canvas").first().waitFor();
  await widget.getByText("Refresh").or(widget.locator(".reload")).first().waitFor();
});

test("never sends the token or a code to a program that passes requests on to the host at its new port", async () => {
  const app = await startApp(appOptions);
  onTestFinished(app.end);
  const { page } = app;
  await page.getByRole("button").first().waitFor();
  const token = await page.evaluate(getStoredToken);
  await app.killHost("SIGTERM");
  const movedApp = await startApp({ ...appOptions, dataFolder: app.sharedFolder });
  onTestFinished(movedApp.end);
  let isRefusing = false;
  const { receivedRequests } = await startProgramOnPort(app.url, (path, body) => {
    const headers = { origin: new URL(movedApp.url).origin };
    return isRefusing
      ? new Response("", { status: 403 })
      : fetch(new URL(path, movedApp.url), { method: "POST", body, headers });
  });
  await expect.poll(() => receivedRequests.length, { timeout: maxWaitMs }).toBeGreaterThan(1);

  // Pretends that the browser is signed out. The app then asks the user for a new address.
  isRefusing = true;
  await page.getByText("This browser isn't let in").waitFor();
  isRefusing = false;
  const signInUrl = await movedApp.createSignInUrl();
  await page.getByRole("textbox", { name: "Address or code" }).fill(signInUrl);
  await page.getByRole("button", { name: "Let me in" }).click();
  await page.getByRole("alert").getByText("Your computer doesn't answer").waitFor();
  const secrets = [token, signInUrl.split("#code=")[1]!];
  const isRevealing = (line: string) => line.startsWith("WebSocket") || secrets.some((secret) => line.includes(secret));
  expect(receivedRequests.filter(isRevealing)).toEqual([]);
});

test("loads no code from another program while the host is away, and continues afterwards", async () => {
  const app = await startApp(appOptions);
  onTestFinished(app.end);
  const { page } = app;
  // Stops the host before the page has preloaded its remaining files.
  await page.getByRole("button").first().waitFor();
  await app.killHost("SIGKILL");
  // Waits until the page has noticed the lost connection, because the browser repeats requests that were under way when
  // the host ended.
  await page.getByText("Connecting to your computer again...").waitFor();
  const { receivedRequests, end } = await startProgramOnPort(app.url, () => new Response());
  await page.getByRole("button", { name: "Browser", exact: true }).click();
  await page.getByText("Your computer can't be reached. This opens as soon as it can.").waitFor();
  await expect.poll(() => receivedRequests.length, { timeout: maxWaitMs }).toBeGreaterThan(5);
  expect(receivedRequests.filter((line) => /^GET .*\.(js|css)\b/.test(line))).toEqual([]);
  await end();
  await app.startHostAgain();
  await page.locator(".k-picture canvas").first().waitFor();
});
