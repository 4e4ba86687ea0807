import { CloudError } from "./cloud_error.ts";

/** A value in the cloud's JSON format: `{"stringValue": "x"}`, `{"mapValue": {"fields": {}}}`. */
export type WireValue = { mapValue?: { fields?: WireFields } } & Record<string, unknown>;
export type WireFields = Record<string, WireValue>;

export interface CloudDocument {
  fields: WireFields;
  createTime: string;
  updateTime: string;
}

export interface DocumentWrite {
  update?: { name: string; fields?: WireFields };
  /** Fields and map entries to write. Those that `update` lacks are removed. */
  updateMask?: { fieldPaths: string[] };
  /** With `exists`, the change fails if there is no such document yet. */
  currentDocument?: { exists?: boolean };
  delete?: string;
}

/** Splits a field path: "a.`odd-key.z`.b" becomes ["a", "odd-key.z", "b"]. */
function splitFieldPath(path: string): string[] {
  return [...path.matchAll(/`((?:[^`\\]|\\.)*)`|([^.`]+)/g)].map(
    ([, quoted, plain]) => plain ?? quoted!.replace(/\\(.)/g, "$1"),
  );
}

function getValueAtPath(fields: WireFields, path: string[]): WireValue | undefined {
  let value: WireValue | undefined = { mapValue: { fields } };
  for (const part of path) value = value?.mapValue?.fields?.[part];
  return value;
}

/**
 * Returns the fields with the value at this path set, or removed if undefined. Missing maps on the path are created.
 */
function copyWithValueAtPath(
  fields: WireFields,
  [first = "", ...rest]: string[],
  value: WireValue | undefined,
): WireFields {
  const { [first]: old, ...others } = fields;
  if (rest.length > 0)
    return {
      ...fields,
      [first]: { mapValue: { fields: copyWithValueAtPath(old?.mapValue?.fields ?? {}, rest, value) } },
    };
  return value === undefined ? others : { ...fields, [first]: value };
}

/** Applies one write of a commit to the documents, which are stored by path. */
export function applyWrite(
  documents: Map<string, CloudDocument>,
  path: string,
  write: DocumentWrite,
  updateTime: string,
) {
  if (!write.update) {
    documents.delete(path);
    return;
  }
  const old = documents.get(path);
  if (write.currentDocument?.exists && !old) {
    throw new CloudError(404, "NOT_FOUND", `No document to update: ${write.update.name}`);
  }
  const sentFields = write.update.fields ?? {};
  const fields = write
    .updateMask!.fieldPaths.map(splitFieldPath)
    .reduce(
      (now, fieldPath) => copyWithValueAtPath(now, fieldPath, getValueAtPath(sentFields, fieldPath)),
      old?.fields ?? {},
    );
  documents.set(path, { fields, createTime: old?.createTime ?? updateTime, updateTime });
}
