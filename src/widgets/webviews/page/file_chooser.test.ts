import { expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform } from "../../../../host/testing.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { fileChooserModule } from "./file_chooser.ts";
import { createTestPage } from "./testing.ts";

test("uploads files of any size in parts, and reports a failed upload", async () => {
  const platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  const toasts: string[] = recordToasts(
    ({ text }) => text,
    () => void toasts.push("gone"),
  );
  const bytes = Uint8Array.from({ length: 5_000_001 }, (_, place) => place);
  const files = [
    { name: "large.png", bytes },
    { name: "empty.txt", bytes: new Uint8Array() },
  ];
  vi.spyOn(platform.clientDevice, "pickFiles").mockResolvedValue(files);
  const uploadedParts = new Map<string, Uint8Array[]>();
  const appendToUpload = vi.fn(async ({ name }: { name: string }, part: Uint8Array) => {
    uploadedParts.set(name, [...(uploadedParts.get(name) ?? []), part]);
  });
  Object.assign(platform.webViews, { appendToUpload });
  const answerFileChooser = vi.fn();
  const { page } = createTestPage({ controller: { view: { answerFileChooser } } as never });
  const chooseFiles = () =>
    fileChooserModule(page).onOtherEngineEvent?.({
      viewId: "v",
      is: "chooseFiles",
      chooser: "7",
      accept: "",
      several: true,
    });

  await chooseFiles();
  expect(answerFileChooser).toHaveBeenCalledWith("7", [
    expect.objectContaining({ name: "large.png" }),
    expect.objectContaining({ name: "empty.txt" }),
  ]);
  const [large, empty] = [...uploadedParts.values()];
  expect([Buffer.concat(large!).equals(bytes), Buffer.concat(empty!).length]).toEqual([true, 0]);
  expect(Math.max(...large!.map(({ length }) => length))).toBeLessThan(4_000_000);
  expect(toasts).toEqual(["Your file is on its way to the page...", "gone"]);

  appendToUpload.mockRejectedValueOnce(new Error("no room"));
  await chooseFiles();
  expect(toasts.slice(2)).toContain("The page didn't get your file: no room");
  expect(answerFileChooser).toHaveBeenCalledOnce();
});
