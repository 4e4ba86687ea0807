import Modal from "@mui/material/Modal";
import { useEffect } from "react";
import { loadAnew } from "../../services/load_anew.ts";
import { layoutPart } from "../../utils/layout_parts.ts";
import { FileFault, hostAnswers } from "../../utils/load_file.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { Fault } from "./guard.tsx";
import { PageFrame } from "./page_frame.tsx";
import { CardProblem, Problem } from "./states.tsx";

const lookEveryMs = 2000;

/** A file that is only out of reach comes by itself once the line is back. */
function useReturn({ error, needsFreshPage, retry }: Fault) {
  const isAway = error instanceof FileFault && !needsFreshPage;
  useEffect(() => {
    if (!isAway) return;
    const look = async () => {
      if (await hostAnswers()) retry();
    };
    const timer = window.setInterval(() => unawaited(look(), "missing file"), lookEveryMs);
    return () => window.clearInterval(timer);
  }, [isAway, retry]);
  return isAway;
}

/** Says in place of a view that it broke, and what helps. */
export function FaultNote({ fault }: { fault: Fault }) {
  const isAway = useReturn(fault);
  const { error, needsFreshPage, retry } = fault;
  const what = isAway
    ? "Your computer can't be reached. This opens as soon as it can."
    : error instanceof FileFault
      ? "This part of the app didn't load."
      : `There was an error: ${errorText(error)}`;
  return (
    <div className="k-fault">
      <Problem text={what}>
        <button type="button" onClick={retry}>
          Try again
        </button>
        {needsFreshPage && (
          <button type="button" onClick={loadAnew}>
            Load the app anew
          </button>
        )}
      </Problem>
    </div>
  );
}

/** For what has no place of its own on the screen. */
export function FaultBar({ fault, text }: { fault: Fault; text: string }) {
  if (useReturn(fault)) return null;
  return (
    <div className="k-lost k-fault" role="alert">
      {text}
      <button type="button" onClick={loadAnew}>
        Load the app anew
      </button>
    </div>
  );
}

/** In place of the whole app. */
export const FaultCover = ({ error }: { error: unknown }) => (
  <div className="k-cover" {...layoutPart("movingItem")} role="alert">
    <div>
      <h1>Something went wrong</h1>
      <p>{errorText(error)}</p>
      <button type="button" onClick={loadAnew}>
        Load the app anew
      </button>
    </div>
  </div>
);

/** In place of a section, or of a page over it: menu and way back stay. */
export const FaultPage = ({ fault }: { fault: Fault }) => (
  <PageFrame title="">
    <FaultNote fault={fault} />
  </PageFrame>
);

export const FaultDialog = ({ fault, onClose }: { fault: Fault; onClose(): void }) => (
  <Modal open onClose={onClose}>
    <div className="k-card k-fault-dialog" role="alertdialog" aria-label="Error">
      <FaultNote fault={fault} />
      <button type="button" className="k-tap" onClick={onClose}>
        Close
      </button>
    </div>
  </Modal>
);

/** In place of a card. */
export function FaultCard({ fault, name }: { fault: Fault; name: string }) {
  useReturn(fault);
  return (
    <section className="k-card k-fault">
      <CardProblem text={`${name}: ${errorText(fault.error)}`} />
      <button type="button" onClick={fault.retry}>
        Try again
      </button>
    </section>
  );
}
