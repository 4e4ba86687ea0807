/**
 * Test reporter that prints why a test failed before it passed at its second try. Such tests can hide faults that users
 * meet now and then.
 */
export default class SecondTryReporter {
  onTestCaseResult(test) {
    const { state, errors = [] } = test.result();
    if (state !== "passed") return;
    for (const { message, stack } of errors) {
      const position = stack?.split("\n").find((line) => line.includes(".test.ts"));
      process.stdout.write(`\n"${test.fullName}" passed at its second try. The first: ${message}\n${position ?? ""}\n`);
    }
  }
}
