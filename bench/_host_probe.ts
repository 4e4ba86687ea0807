// Loaded into a host that is being measured. On the signal SIGUSR2, stores how much memory is in use and how many bytes
// the host has written.
import fs, { writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

let writtenBytes = 0;

/** Counts the bytes that are passed to this function as content. `contentIndex` is the index of that argument. */
function countWrittenBytes(functionOwner: object, functionName: string, contentIndex: number) {
  const methods = functionOwner as Record<string, (...args: unknown[]) => unknown>;
  const originalFunction = methods[functionName]!;
  methods[functionName] = function (this: unknown, ...args) {
    writtenBytes += Buffer.byteLength(args[contentIndex] as string | Uint8Array);
    return originalFunction.apply(this, args);
  };
}

/** Any file handle, to reach the `writeFile` method that all handles share. */
const anyFileHandle = await fs.promises.open(import.meta.filename);
countWrittenBytes(Object.getPrototypeOf(anyFileHandle), "writeFile", 0);
await anyFileHandle.close();
// The local game runs in the same process. The function with which it writes files isn't counted.
countWrittenBytes(fs, "appendFileSync", 1);
countWrittenBytes(fs.promises, "appendFile", 1);
syncBuiltinESMExports();

setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

process.on("SIGUSR2", () => {
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  writeFileSync(process.env.KUVO_PROBE!, JSON.stringify({ memoryBytes: heapUsed + external, writtenBytes }));
});
