// Loaded into each host that a test starts: it ends with the run, however that ends, and its Chromium with it. What holds
// the other end of its input is gone then.
process.stdin
  .on("close", () => process.kill(process.pid, "SIGKILL"))
  .resume()
  .unref();
