import SwipeableDrawer from "@mui/material/SwipeableDrawer";
import type { ReactNode } from "react";

interface Props {
  open: boolean;
  onClose(): void;
  /** Of the window's height; absent: as high as its content. */
  height?: string;
  label: string;
  children: ReactNode;
}

/** A sheet from the bottom edge. `SheetTabs` go first in it. */
export function Sheet({ open, onClose, height, label, children }: Props) {
  return (
    <SwipeableDrawer
      anchor="bottom"
      open={open}
      onOpen={() => undefined}
      onClose={onClose}
      disableSwipeToOpen
      slotProps={{
        paper: {
          "aria-label": label,
          sx: {
            height,
            maxHeight: "90%",
            maxWidth: 640,
            mx: "auto",
            bgcolor: "role.second",
            border: 1,
            borderBottom: 0,
            borderColor: "divider",
            borderRadius: "16px 16px 0 0",
          },
        },
      }}
    >
      <p className="k-grip" />
      {children}
    </SwipeableDrawer>
  );
}

interface TabsProps<T extends string> {
  value: T;
  tabs: readonly (readonly [T, string])[];
  onChange(value: T): void;
}

export function SheetTabs<T extends string>({ value, tabs, onChange }: TabsProps<T>) {
  return (
    <div className="k-tabs" role="tablist">
      {tabs.map(([tab, text]) => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === value}
          className="k-tap"
          onClick={() => onChange(tab)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
