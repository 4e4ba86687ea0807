interface Props {
  /** A path from @mdi/js. */
  path: string;
  /** s 16, standard 20, l 24, xl 32 px. */
  size?: "s" | "l" | "xl";
  /** Only for a state; an icon else takes its text's colour. */
  color?: string;
  /** Said by screen readers; without it the icon is decoration. */
  label?: string;
  className?: string;
}

export function Icon({ path, size, color, label, className }: Props) {
  const classes = ["k-icon", size, className].filter(Boolean).join(" ");
  const style = color ? { color } : undefined;
  return label ? (
    <svg viewBox="0 0 24 24" className={classes} style={style} role="img" aria-label={label}>
      <path d={path} />
    </svg>
  ) : (
    <svg viewBox="0 0 24 24" className={classes} style={style} aria-hidden="true">
      <path d={path} />
    </svg>
  );
}
