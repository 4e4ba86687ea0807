import { mdiImageBrokenVariant, mdiImageOutline } from "@mdi/js";
import { useEffect, useRef, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";

const drawingType = "image/svg+xml";

interface Props {
  page: ToolPage;
  url: string;
  type: string;
  size?: "xl";
}

/** A picture that the page has loaded, as the engine still holds it: its site isn't asked again. It comes once it is seen. */
export function LoadedPicture({ page, url, type, size }: Props) {
  const place = useRef<HTMLSpanElement>(null);
  const [source, setSource] = useState("");
  const [isBroken, setIsBroken] = useState(false);
  useEffect(() => {
    let made = "";
    let isGone = false;
    const load = async () => {
      const bytes = await page.controller?.view.loadedFile(url).catch(() => null);
      if (isGone) return;
      // As the source of an image not even a drawing runs scripts. Unlike others, it is known only by its type.
      const is = bytes?.[0] === "<".charCodeAt(0) ? drawingType : type;
      if (bytes) made = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: is }));
      setSource(made);
      setIsBroken(!bytes);
    };
    const watch = new IntersectionObserver(([entry]) => {
      if (!entry?.isIntersecting) return;
      watch.disconnect();
      unawaited(load, "picture");
    });
    watch.observe(place.current!);
    return () => {
      isGone = true;
      watch.disconnect();
      URL.revokeObjectURL(made);
    };
  }, [page, url, type]);
  return (
    <span className="dt-picture" ref={place}>
      {source && !isBroken ? (
        <img src={source} alt="" draggable={false} onError={() => setIsBroken(true)} />
      ) : (
        <Icon path={isBroken ? mdiImageBrokenVariant : mdiImageOutline} className="k-quiet" size={size} />
      )}
    </span>
  );
}
