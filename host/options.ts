/*
 * Turns the command line into the values for a start. `readOptions` lets `parseArgs` refuse
 * unknown options, checks the port, settles the data folder and puts the sign-out and browser
 * choices together in `startRequest`. Wrong input ends in a `StartError` with a readable sentence.
 */
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { errorText } from "../src/utils/log.ts";
import { StartError } from "./configuration.ts";

export const defaultPort = 8377;

export const helpText = `Zendra Kuvo: npm start -- [options]

--port N          another port than ${defaultPort}
--data FOLDER     another place for your data than ~/.zendra-kuvo
--listen ADDRESS  lets other devices use the app, such as your phone; 0.0.0.0 means all networks.
                  Also holds for later starts, with port and certificate; "off" ends it
--cert FILE       your own certificate for that, with
--key FILE        its private key
--config FILE     another configuration file
--sign-out        signs out all browsers
--no-open         only prints the address
--help            prints this
`;

const textOptionDefinition = { type: "string" } as const;
const flagOptionDefinition = { type: "boolean", default: false } as const;
const optionDefinitions = {
  port: textOptionDefinition,
  data: textOptionDefinition,
  listen: textOptionDefinition,
  cert: textOptionDefinition,
  key: textOptionDefinition,
  config: textOptionDefinition,
  "sign-out": flagOptionDefinition,
  "no-open": flagOptionDefinition,
  help: flagOptionDefinition,
} as const;

function parsePort(port: string): number {
  // Tests for digits first, as `Number` would also take "1e3" or "0x50". Other text becomes -1 and
  // fails the range check: "80a" and "65536" are refused, "0" passes.
  const portNumber = /^\d+$/.test(port) ? Number(port) : -1;
  if (portNumber < 0 || portNumber > 65_535) throw new StartError(`There is no port ${port}`);
  return portNumber;
}

function parseArguments() {
  try {
    return parseArgs({ options: optionDefinitions, strict: true }).values;
  } catch (error) {
    // Cuts the message at the first ". ", so that only its first sentence precedes the hint.
    throw new StartError(`${errorText(error).split(". ")[0]}. To see all options, run: npm start -- --help`);
  }
}

export function readOptions() {
  const values = parseArguments();
  const { "sign-out": signOut, "no-open": noOpen, data, port } = values;
  // The option wins over the environment variable, and that over the home folder. A relative path
  // counts from the current directory.
  const folder = resolve(data ?? process.env.KUVO_DATA ?? join(homedir(), ".zendra-kuvo"));
  return {
    ...values,
    port: port === undefined ? undefined : parsePort(port),
    folder,
    startRequest: { signOut, open: !noOpen },
  };
}
