import { platform } from "../../../platform/platform.ts";
import type { UploadedFile } from "../../../platform/web_views.ts";
import { errorText } from "../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { maxFilePartBytes } from "./downloads.ts";
import type { PageModule, TabPage } from "./page_module.ts";

/** Number of the last upload, which makes the ids of uploads unique. */
let lastUploadNumber = 0;

/** Uploads a file to the host in parts. */
async function uploadFile({ name, bytes }: { name: string; bytes: Uint8Array }): Promise<UploadedFile> {
  const upload = { id: `${performance.timeOrigin}_${++lastUploadNumber}`, name };
  for (let offset = 0; offset === 0 || offset < bytes.length; offset += maxFilePartBytes) {
    await platform().webViews.appendToUpload(upload, bytes.subarray(offset, offset + maxFilePartBytes));
  }
  return upload;
}

/** Lets the user choose files on their device when a web page opens a file chooser, and uploads them to the page. */
export function fileChooserModule(page: TabPage): PageModule {
  return {
    async onOtherEngineEvent(event) {
      if (event.is !== "chooseFiles") return;
      const files = await platform().clientDevice.pickFiles(event.accept, event.several);
      if (files.length === 0) return;
      const hasLargeFile = files.some(({ bytes }) => bytes.length > maxFilePartBytes);
      const closeUploadToast = hasLargeFile
        ? showBrowserToast({ text: "Your file is on its way to the page...", seconds: null })
        : null;
      try {
        const uploads: UploadedFile[] = [];
        for (const file of files) uploads.push(await uploadFile(file));
        await page.controller?.view.answerFileChooser(event.chooser, uploads);
      } catch (error) {
        showBrowserToast({ text: `The page didn't get your file: ${errorText(error)}`, color: toastPalette.orange });
      } finally {
        closeUploadToast?.();
      }
    },
  };
}
