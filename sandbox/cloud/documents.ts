import { CloudRefusal } from "./refusal.ts";

/** A value as it travels: `{"stringValue": "x"}`, `{"mapValue": {"fields": {}}}`. */
export type WireValue = { mapValue?: { fields?: WireFields } } & Record<string, unknown>;
export type WireFields = Record<string, WireValue>;

export interface CloudDocument {
  fields: WireFields;
  createTime: string;
  updateTime: string;
}

export interface DocumentWrite {
  update?: { name: string; fields?: WireFields };
  updateMask?: { fieldPaths?: string[] };
  currentDocument?: { exists?: boolean };
  delete?: string;
}

/** "a.`odd-key.z`.b" → ["a", "odd-key.z", "b"] */
function partsOf(path: string): string[] {
  return [...path.matchAll(/`((?:[^`\\]|\\.)*)`|([^.`]+)/g)].map(
    ([, quoted, plain]) => plain ?? quoted!.replace(/\\(.)/g, "$1"),
  );
}

function valueAt(fields: WireFields, path: string[]): WireValue | undefined {
  let value: WireValue | undefined = { mapValue: { fields } };
  for (const part of path) value = value?.mapValue?.fields?.[part];
  return value;
}

/** Sets the value there, or removes the field; the maps on the way are made when they are missing. */
function put(fields: WireFields, [first = "", ...rest]: string[], value: WireValue | undefined): WireFields {
  const { [first]: old, ...others } = fields;
  if (rest.length > 0)
    return { ...fields, [first]: { mapValue: { fields: put(old?.mapValue?.fields ?? {}, rest, value) } } };
  return value === undefined ? others : { ...fields, [first]: value };
}

/** Carries out one write of a commit on the documents by path. */
export function applyWrite(all: Map<string, CloudDocument>, path: string, write: DocumentWrite, updateTime: string) {
  if (!write.update) {
    all.delete(path);
    return;
  }
  const old = all.get(path);
  if (write.currentDocument?.exists && !old) {
    throw new CloudRefusal(404, "NOT_FOUND", `No document to update: ${write.update.name}`);
  }
  const sent = write.update.fields ?? {};
  const mask = write.updateMask?.fieldPaths;
  const fields = mask
    ? mask.map(partsOf).reduce((now, place) => put(now, place, valueAt(sent, place)), old?.fields ?? {})
    : sent;
  all.set(path, { fields, createTime: old?.createTime ?? updateTime, updateTime });
}
