interface Props {
  /** SVG path, such as the ones from @mdi/js. */
  path: string;
  /** Width in px: "s" 16, absent 20, "l" 24, "xl" 32. */
  size?: "s" | "l" | "xl";
  /** Only for icons that show a state. Other icons have the colour of the text around them. */
  color?: string;
  /** Text for screen readers. They skip icons without a label. */
  accessibleName?: string;
  className?: string;
}

export function Icon({ path, size, color, accessibleName, className }: Props) {
  const classes = ["k-icon", size, className].filter(Boolean).join(" ");
  const style = color ? { color } : undefined;
  return accessibleName ? (
    <svg viewBox="0 0 24 24" className={classes} style={style} role="img" aria-label={accessibleName}>
      <path d={path} />
    </svg>
  ) : (
    <svg viewBox="0 0 24 24" className={classes} style={style} aria-hidden="true">
      <path d={path} />
    </svg>
  );
}
