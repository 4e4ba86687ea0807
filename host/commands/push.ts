/*
 * Sends a test push by posting a message to the local cloud on this machine. The port, host name,
 * push token and password come from a file in the local game's player folder, so a device must
 * have registered first. The command line supplies the channel, the texts and extra data fields.
 * Each failure ends the process with code 1 and a message.
 */
import { readFile } from "node:fs/promises";
import { request } from "node:http";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import {
  allChannelSubjects,
  type ChannelSubject,
  getChannel,
  getNotificationChannelsModifiers,
} from "../../src/services/notification_channels.ts";
import { getPlayerFolder } from "../player_folder.ts";

const usageText = `Sends a push to the Zendra Kuvo that runs on this machine with its local cloud.

  npm run push -- SUBJECT [TEXT] [options]

SUBJECT         "Alerts energy", "Alerts stocks", ..., or a channel's whole id
--title TEXT    Title; otherwise the subject
--set KEY=TEXT  A field of the push's data, such as zendraTradeId=12; may be repeated
--data-only     Without a notification for the device to show
--vibration X   no-vib, short, medium (when absent) or long
--data FOLDER   The data folder that the app was started with
`;

/**
 * The return type never tells TypeScript that code after a call isn't reached, so a null check
 * that ends here narrows the value.
 */
function exitWithError(text: string): never {
  process.stderr.write(`${text}\n`);
  process.exit(1);
}

function parseCommandLine() {
  try {
    return parseArgs({
      allowPositionals: true,
      options: {
        title: { type: "string" },
        set: { type: "string", multiple: true, default: [] },
        "data-only": { type: "boolean" },
        vibration: { type: "string", default: "medium" },
        data: { type: "string" },
        help: { type: "boolean" },
      },
    });
  } catch (error) {
    return exitWithError(`${(error as Error).message}\n\n${usageText}`);
  }
}

/** What the local cloud has stored for this command. */
interface LocalCloudAndPushToken {
  port: number;
  /** Value of the "host" header, by which the local game recognises requests to the cloud. */
  host: string;
  /** Push token of the device that gets the push. */
  token: string;
  password: string;
}

async function readLocalCloudAndPushToken(dataFolder: string | undefined): Promise<LocalCloudAndPushToken> {
  const folder = resolve(dataFolder ?? process.env.KUVO_DATA ?? join(homedir(), ".zendra-kuvo"));
  const path = join(getPlayerFolder(folder, true), "sandbox", "cloud_sender.json");
  // Any read error counts as a missing file, whatever its cause.
  const text = await readFile(path, "utf8").catch(() => null);
  if (text === null)
    exitWithError(`No device has registered for pushes yet. Start the app first (looked for ${path}).`);
  return JSON.parse(text);
}

/**
 * Resolves with any status, including refusals, which main examines. It rejects when the request
 * itself fails, for example because nothing listens on the port.
 */
function sendPushViaLocalCloud(
  { port, host, password }: LocalCloudAndPushToken,
  body: string,
): Promise<{ status: number; text: string }> {
  return new Promise((done, fail) => {
    const headers = { host, authorization: `Bearer ${password}` };
    const path = "/cloud/v1/projects/kuvo-local/messages:send";
    const httpRequest = request({ host: "127.0.0.1", port, path, method: "POST", headers }, async (reply) => {
      let text = "";
      for await (const chunk of reply) text += chunk;
      done({ status: reply.statusCode ?? 0, text });
    });
    httpRequest.on("error", fail);
    httpRequest.end(body);
  });
}

async function main() {
  const { values, positionals } = parseCommandLine();
  const [subject, text = ""] = positionals;
  if (values.help || !subject) {
    process.stdout.write(usageText);
    return;
  }
  // A known subject is turned into the channel id that matches the chosen vibration. Any other
  // text is used as the id unchanged, so --vibration has no effect on it.
  const isKnownSubject = (allChannelSubjects as string[]).includes(subject);
  const channelModifiers = await getNotificationChannelsModifiers(values.vibration);
  const notification = { title: values.title ?? subject, body: text };
  // Title and text are in the data too, so a push with --data-only still carries them.
  const pushData: Record<string, string> = {
    channelId: isKnownSubject ? getChannel(subject as ChannelSubject, channelModifiers).id : subject,
    ...notification,
  };
  for (const field of values.set) {
    // Only the first "=" separates: "note=a=b" sets note to "a=b", and "note" alone sets it to an
    // empty text. These fields come last, so they can replace channelId, title or body in the
    // data, but not in the notification.
    const [key = "", ...valueParts] = field.split("=");
    pushData[key] = valueParts.join("=");
  }
  const sender = await readLocalCloudAndPushToken(values.data);
  // Spreading false adds no property, so --data-only leaves the notification out entirely.
  const message = { token: sender.token, data: pushData, ...(!values["data-only"] && { notification }) };
  const reply = await sendPushViaLocalCloud(sender, JSON.stringify({ message })).catch(() =>
    exitWithError("Zendra Kuvo isn't running."),
  );
  if (reply.status !== 200) exitWithError(`The push was refused (${reply.status}): ${reply.text}`);
  process.stdout.write(`Sent: ${pushData.channelId}\n`);
}

await main();
