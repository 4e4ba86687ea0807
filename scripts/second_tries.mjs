/** Says why a test failed before its second try passed: such tests hide faults that players meet now and then. */
export default class SecondTries {
  onTestCaseResult(test) {
    const { state, errors = [] } = test.result();
    if (state !== "passed") return;
    for (const { message, stack } of errors) {
      const place = stack?.split("\n").find((line) => line.includes(".test.ts"));
      process.stdout.write(`\n"${test.fullName}" passed at its second try. The first: ${message}\n${place ?? ""}\n`);
    }
  }
}
