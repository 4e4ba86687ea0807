import { mdiImageBrokenVariant, mdiImageOutline } from "@mdi/js";
import { useEffect, useRef, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";

const svgMimeType = "image/svg+xml";

interface Props {
  page: TabPage;
  url: string;
  mimeType: string;
  placeholderIconSize?: "xl";
}

/**
 * Shows an image that the web page has loaded. Gets the file from the engine, without another request to the site, once
 * the image scrolls into view.
 */
export function LoadedImage({ page, url, mimeType, placeholderIconSize }: Props) {
  const container = useRef<HTMLSpanElement>(null);
  const [source, setSource] = useState("");
  const [isBroken, setIsBroken] = useState(false);
  useEffect(() => {
    let objectUrl = "";
    let isUnmounted = false;
    const loadFile = async () => {
      const bytes = await page.controller?.view.getLoadedFile(url).catch(() => null);
      if (isUnmounted) return;
      // Detects SVG files by their first character, because only they need the exact type. An SVG in an <img> element
      // can't run scripts.
      const imageType = bytes?.[0] === "<".charCodeAt(0) ? svgMimeType : mimeType;
      if (bytes) objectUrl = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: imageType }));
      setSource(objectUrl);
      setIsBroken(!bytes);
    };
    const visibilityObserver = new IntersectionObserver(([entry]) => {
      if (!entry?.isIntersecting) return;
      visibilityObserver.disconnect();
      unawaited(loadFile, "picture");
    });
    visibilityObserver.observe(container.current!);
    return () => {
      isUnmounted = true;
      visibilityObserver.disconnect();
      URL.revokeObjectURL(objectUrl);
    };
  }, [page, url, mimeType]);
  return (
    <span className="dt-picture" ref={container}>
      {source && !isBroken ? (
        <img src={source} alt="" draggable={false} onError={() => setIsBroken(true)} />
      ) : (
        <Icon
          path={isBroken ? mdiImageBrokenVariant : mdiImageOutline}
          className="k-quiet"
          size={placeholderIconSize}
        />
      )}
    </span>
  );
}
