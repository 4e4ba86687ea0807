// Loaded into a host that is being measured. On the signal SIGUSR2, writes to the file in KUVO_PROBE how much memory is
// in use and how many bytes the host has written since its start.
import fs, { writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

let writtenBytes = 0;

/**
 * Replaces a function that writes files by one that also counts the bytes. `contentIndex`: index of the argument that
 * holds the bytes.
 */
function addByteCounterToFunction(functionOwner: object, functionName: string, contentIndex: number) {
  const methods = functionOwner as Record<string, (...args: unknown[]) => unknown>;
  const originalFunction = methods[functionName]!;
  methods[functionName] = function (this: unknown, ...args) {
    writtenBytes += Buffer.byteLength(args[contentIndex] as string | Uint8Array);
    return originalFunction.apply(this, args);
  };
}

/** Any file handle, to reach the `writeFile` method that all handles share. */
const anyFileHandle = await fs.promises.open(import.meta.filename);
addByteCounterToFunction(Object.getPrototypeOf(anyFileHandle), "writeFile", 0);
await anyFileHandle.close();
// Doesn't count `writeFileSync`, with which the local game in the same process writes its files.
addByteCounterToFunction(fs, "appendFileSync", 1);
addByteCounterToFunction(fs.promises, "appendFile", 1);
syncBuiltinESMExports();

setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

process.on("SIGUSR2", () => {
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  writeFileSync(process.env.KUVO_PROBE!, JSON.stringify({ memoryBytes: heapUsed + external, writtenBytes }));
});
