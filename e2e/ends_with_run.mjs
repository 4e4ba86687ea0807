// Ends a host together with the test run that has started it. The host's input closes when the test process is gone,
// however that has ended.
process.stdin
  .on("close", () => process.kill(process.pid, "SIGKILL"))
  .resume()
  .unref();
