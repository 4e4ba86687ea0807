// npm run check: runs all checks that don't run the app.
import { checkSteps, runSteps } from "./steps.mjs";

process.exitCode = await runSteps(checkSteps);
