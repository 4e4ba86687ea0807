/*
 * Renders the panels with quick items and the buttons around them. The user's panel reads the
 * settings and the item list, and shares the picker's state with `PickerButton`: both start or
 * stop adding items through `turnPickerOnOrOff`. The faction's panel has no picker and leads to
 * the options dialog when its list is empty. Both pass taps on items to the `onItemTap` of their
 * caller, and render nothing while their setting is off or their list isn't loaded.
 */
import { showDialog } from "../../../../providers/navigation.ts";
import "./quick_items.css";
import { mdiCloseCircleOutline, mdiCog, mdiPlusCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { getQuickItemKey, type QuickItem } from "../../../../models/items/quick_item.ts";
import type { QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton, LabelThatActivatesButton } from "../../../common/icon_button.tsx";
import { useLongPress } from "../../../common/use_long_press.ts";
import { ItemChip } from "./item_chip.tsx";
import type { InPageItemPickerController } from "./item_picker.ts";

/**
 * Lets event handlers start the change without waiting for it. The new state reaches the panel
 * through the picker's `isPickerOn`.
 */
const turnPickerOnOrOff = (picker: InPageItemPickerController, on: boolean) =>
  unawaited(picker.turnPickerOnOrOff(on), "item picker");

interface UserQuickItemsProps {
  picker: InPageItemPickerController;
  onItemTap(item: QuickItem): Promise<void>;
}

/** The panel with the user's quick items. */
export const UserQuickItemsPanel = observer(({ picker, onItemTap }: UserQuickItemsProps) => {
  const { quickItemsEnabled, quickItemsHoldToAdd } = the("SettingsProvider");
  const { quickItems, isLoaded } = the("QuickItemsProvider");
  const { isPickerOn } = picker;
  // Must stay above the early return below, as React needs the same hooks in the same order on
  // each render. A long press anywhere on the panel toggles the picker only if the user chose
  // holding; otherwise the chips use the long press to show their descriptions.
  const longPressHandlers = useLongPress(
    quickItemsHoldToAdd ? () => turnPickerOnOrOff(picker, !isPickerOn) : undefined,
  );
  if (!quickItemsEnabled || !isLoaded) return null;
  const hasNoItems = quickItems.length === 0;
  // Is `false` if there are items, which React renders as nothing. With an empty list and holding
  // switched off, it reads "Tap to add quick items from your list", next to the picker's button.
  const addItemsHint =
    hasNoItems && `${quickItemsHoldToAdd ? "Long-press here" : "Tap"} to add quick items from your list`;
  return (
    <section className={`pp qi ${isPickerOn ? "qi-picking" : ""}`} aria-label="Quick items" {...longPressHandlers}>
      <div className="pp-chips">
        <LabelThatActivatesButton className="qi-words">
          {!quickItemsHoldToAdd && <PickerButton picker={picker} startsWithoutLongPress={hasNoItems} />}
          {!isPickerOn && addItemsHint}
        </LabelThatActivatesButton>
        {/* Shows the hint outside the button while items are being added, as a tap on the button ends that. */}
        {isPickerOn && addItemsHint}
        {quickItems.map((item) => (
          <ItemChip
            key={getQuickItemKey(item)}
            item={item}
            itemOwner="own"
            showsDescriptionOnLongPress={!quickItemsHoldToAdd}
            onTap={() => onItemTap(item)}
          />
        ))}
      </div>
      {quickItemsHoldToAdd && (
        // Covers the whole panel. While items are being added, a tap anywhere ends that. Otherwise taps go through to
        // the items below, and only the keyboard and screen readers use the button.
        <button
          type="button"
          className="k-tap qi-turn"
          aria-label={isPickerOn ? "Stop adding" : "Add quick items"}
          onClick={() => turnPickerOnOrOff(picker, !isPickerOn)}
        />
      )}
    </section>
  );
});

/**
 * The button that starts and stops adding items. If there are quick items, starting needs a long press, so that a
 * missed tap on one of them changes nothing.
 */
const PickerButton = observer(
  ({ picker, startsWithoutLongPress }: { picker: InPageItemPickerController; startsWithoutLongPress: boolean }) => {
    // The button is disabled while a change is under way, so that a second tap can't start the
    // opposite change before the first one ends.
    const { isPickerOn, isTurningPickerOnOrOff } = picker;
    return (
      <IconButton
        icon={isPickerOn ? mdiCloseCircleOutline : mdiPlusCircleOutline}
        label={isPickerOn ? "Stop adding" : "Add quick items"}
        iconSize="l"
        className={isPickerOn ? "k-red" : "k-green"}
        disabled={isTurningPickerOnOrOff}
        onLongPress={isPickerOn ? undefined : () => turnPickerOnOrOff(picker, true)}
        onTap={({ detail }) => {
          // Browsers report a `detail` of 0 for clicks from the keyboard, and 1 or more for clicks
          // with a pointer. The keyboard can start adding at once, without a long press.
          const isByKeyboard = detail === 0;
          // With three items and the picker off, a pointer's tap only shows the toast. With no
          // items, or while the picker is on, the same tap toggles it.
          if (isPickerOn || startsWithoutLongPress || isByKeyboard) turnPickerOnOrOff(picker, !isPickerOn);
          else showBrowserToast({ text: "Hold to activate!", color: toastPalette.blue, seconds: 2 });
        }}
      />
    );
  },
);

/** The panel with the faction's quick items. */
export const ArmouryQuickItemsPanel = observer(({ onItemTap }: { onItemTap(item: QuickItem): Promise<void> }) => {
  const { quickItems, isLoaded } = the("QuickItemsProviderFaction");
  // Waiting for the list also keeps the hint to configure it from appearing while it is merely not
  // loaded yet.
  if (!the("SettingsProvider").quickItemsFactionEnabled || !isLoaded) return null;
  return (
    <section className="pp qi" aria-label="Quick items">
      <div className="pp-chips">
        {quickItems.length === 0 && (
          <LabelThatActivatesButton className="qi-words">
            <span className="k-orange">Configure your faction's armoury quick items</span>
            <QuickItemsOptionsButton itemOwner="faction" iconSvgPath={mdiCog} className="k-orange" />
          </LabelThatActivatesButton>
        )}
        {quickItems.map((item) => (
          <ItemChip
            key={getQuickItemKey(item)}
            item={item}
            itemOwner="faction"
            showsDescriptionOnLongPress
            onTap={() => onItemTap(item)}
          />
        ))}
      </div>
    </section>
  );
});

interface OptionsButtonProps {
  itemOwner: QuickItemOwner;
  iconSvgPath: string;
  className?: string;
}

/**
 * Opens the options for the list of `itemOwner`. Serves both as a button in the tab's bar and as
 * the cog in the empty armoury panel, so the icon and class come from the caller.
 */
export const QuickItemsOptionsButton = ({ itemOwner, iconSvgPath, className }: OptionsButtonProps) => (
  <IconButton
    icon={iconSvgPath}
    label="Quick items options"
    className={className}
    onTap={() => showDialog("QuickItemsOptions", { owner: itemOwner })}
  />
);
