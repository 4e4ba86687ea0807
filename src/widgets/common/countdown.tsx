import { useEffect, useRef, useState } from "react";

interface Props {
  seconds: number;
  /** Runs on the tick after 0, when it begins anew. */
  callback(): void;
}

/** Counts down second by second, over and over. */
export function Countdown({ seconds, callback }: Props) {
  const [left, setLeft] = useState(seconds);
  const latest = useRef(callback);
  latest.current = callback;

  useEffect(() => {
    let now = seconds;
    setLeft(now);
    const timer = window.setInterval(() => {
      now = now > 0 ? now - 1 : seconds;
      setLeft(now);
      if (now === seconds) latest.current();
    }, 1000);
    return () => window.clearInterval(timer);
  }, [seconds]);

  return <span>{left}</span>;
}
