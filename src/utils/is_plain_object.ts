/** Whether the value is an object with named fields, i.e. neither null nor an array. */
export const isNonArrayObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);
