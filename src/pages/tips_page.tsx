import Button from "@mui/material/Button";
import { the } from "../config/registry.ts";
import { unawaited } from "../utils/unawaited.ts";
import { FormSection } from "../widgets/common/form.tsx";
import { PageFrame } from "../widgets/common/page_frame.tsx";

const explainFullScreen = () =>
  unawaited(the("Navigation").openDialog("FullScreenExplanationDialog", {}), "full screen");

const tips: [title: string, text: string, more?: () => void][] = [
  ["Press longer", "A long press on a link opens it in full screen."],
  [
    "Tabs of the browser",
    "A double tap on a tab opens its menu: name, lock, duplicate, close. A triple tap closes it at once, but for the first one.",
  ],
  [
    "Three looks of the browser",
    'Browser settings, Browser style: "Default" has its bar where the app has it, "Bottom bar" has a wide "Close" near your thumb, and "Dialog" is the same in a window over the app.',
  ],
  [
    "The floating button",
    "Tap it for its actions, twice or three times for two more, and drag it where you want it. A long press hides it until you bring it back in the browser's menu. Its actions are yours to choose in the browser settings.",
  ],
  ["More room for the page", "Swipe the browser's bar up or down to hide your tabs, and again to show them."],
  [
    "Full screen",
    "The browser's menu gives the game's page the whole screen. A long press on the menu's button brings the window back.",
    explainFullScreen,
  ],
  [
    "At war",
    "Swipe a target's card to the right to pin or hide it. Beside the time that somebody still spends in hospital or jail stands a button: with it you hear of their release shortly before.",
  ],
  [
    "Under watch",
    "The eye in the chain's bar sounds an alarm before the chain breaks, as long as the app's page is open. Choose how early in the options beside it.",
  ],
  [
    "Without a mouse",
    "On the game's pages the Tab key goes from link to link. F6 leads on to what lies below the page, such as your tabs, Shift and F6 back to what lies above it. What answers a long press answers the menu key, too, or Shift and F10.",
  ],
  ["Order the drawer", "Settings, Drawer sections: drag the entries, and hide those that you don't use."],
  ["One hand", "Settings, App bar position: with the bar at the bottom every button is near your thumb."],
  ["Keep it at hand", 'Your browser can install the app: look for "Install" or "Add to home screen" in its menu.'],
  [
    "Widgets",
    "Settings, Home screen widget: your status or the ranked war in a small page of its own. It has news every three minutes as long as your computer is awake, and costs your phone's battery nothing while you don't look at it.",
  ],
  ["Search the settings", "The magnifier finds a setting by any word of its name or explanation."],
];

export default function TipsPage() {
  return (
    <PageFrame title="Tips">
      <div className="k-form">
        {tips.map(([title, text, more], place) => (
          <div key={title}>
            {place > 0 && <hr />}
            <FormSection title={title}>
              <div style={{ textAlign: "center" }}>
                <p>{text}</p>
                {more && <Button onClick={more}>More</Button>}
              </div>
            </FormSection>
          </div>
        ))}
      </div>
    </PageFrame>
  );
}
