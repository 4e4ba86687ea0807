import Button from "@mui/material/Button";
import { showDialog } from "../providers/navigation.ts";
import { FormSection } from "../widgets/common/form.tsx";
import { PageFrame } from "../widgets/common/page_frame.tsx";

const openFullScreenExplanation = () => showDialog("FullScreenExplanationDialog", {});

const tips: [title: string, text: string, onMore?: () => void][] = [
  ["Long press", "A long press on a link opens it in full screen."],
  [
    "Tabs of the browser",
    "A double tap on a tab opens its menu: name, lock, duplicate, close. A triple tap closes it at once, but for the first one.",
  ],
  [
    "Browser styles",
    'Browser settings, Browser style: "Default" has its bar where the app has it, "Bottom bar" has a wide "Close" near your thumb, and "Dialog" is the same in a window over the app.',
  ],
  [
    "The floating button",
    "Tap it for its actions, twice or three times for two more, and drag it where you want it. A long press hides it until you bring it back in the browser's menu. Choose its actions in the browser settings.",
  ],
  ["Hide your tabs", "Swipe the browser's bar up or down to hide your tabs, and again to show them."],
  [
    "Full screen",
    "The browser's menu gives the game's page the whole screen. A long press on the menu's button brings the window back.",
    openFullScreenExplanation,
  ],
  [
    "War targets",
    "Swipe a target's card to the right to pin or hide it. The button beside a target's remaining time in hospital or jail notifies you shortly before their release.",
  ],
  [
    "Chain watcher",
    "The eye in the chain's bar sounds an alarm before the chain breaks, as long as the app's page is open. Choose how early in the options beside it.",
  ],
  [
    "Without a mouse",
    "On the game's pages the Tab key goes from link to link. F6 moves on to the controls below the page, such as your tabs; Shift and F6 moves back to those above it. The menu key, or Shift and F10, works like a long press.",
  ],
  ["Order the drawer", "Settings, Drawer sections: drag the entries, and hide those that you don't use."],
  ["One hand", "Settings, App bar position: with the bar at the bottom every button is near your thumb."],
  ["Install the app", 'Your browser can install the app: look for "Install" or "Add to home screen" in its menu.'],
  [
    "Widgets",
    "Settings, Home screen widget: your status or the ranked war in a small page of its own. It is updated every three minutes while your computer is awake, and uses none of your phone's battery while you don't look at it.",
  ],
  ["Search the settings", "The magnifier finds a setting by any word of its name or explanation."],
];

export default function TipsPage() {
  return (
    <PageFrame title="Tips">
      <div className="k-form">
        {tips.map(([title, text, onMore], index) => (
          <div key={title}>
            {index > 0 && <hr />}
            <FormSection title={title}>
              <div style={{ textAlign: "center" }}>
                <p>{text}</p>
                {onMore && <Button onClick={onMore}>More</Button>}
              </div>
            </FormSection>
          </div>
        ))}
      </div>
    </PageFrame>
  );
}
