/*
 * Draws the top of the drawer and, if the settings ask for them, two meters below it. The header
 * reads shared objects from the registry. The call meter follows streams of the API controller,
 * while the memory meter takes readings of its own on a timer and keeps them in local state. Each
 * meter is a separate component, so its subscriptions and its timer exist only while it is shown.
 */
import { mdiCircle, mdiWeatherNight, mdiWhiteBalanceSunny } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { AppTheme } from "../../providers/theme_provider.ts";
import { MemoryInfo } from "../../services/memory_info.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { useStreamValue } from "../common/use_stream.ts";
import { ZctClock } from "../common/zct_clock.tsx";
import { NotificationBell } from "../notifications/notification_bell.tsx";

/** The app's own limit, at which the meter is full. The game's limit is 100, which the user's other tools share. */
const appCallLimitPerMinute = 95;

/**
 * The order here is the order of the buttons. Each name goes to changeTheme as it is, and is
 * compared with currentTheme to show which button is pressed.
 */
const themeButtonDefinitions: [AppTheme, string, string][] = [
  ["light", mdiWhiteBalanceSunny, "Light"],
  ["dark", mdiWeatherNight, "Dark"],
  ["extraDark", mdiCircle, "Extra dark"],
];

/** Header of the drawer, with the user's name, the theme buttons and the game's clock. It is dark in every theme. */
export const DrawerHeader = observer(() => {
  const theme = the("ThemeProvider");
  const user = the("UserController");
  const { showApiRateInDrawer } = useStreamValue(the("ApiCallerController").apiSettingsStream);
  return (
    <div
      data-theme="extraDark"
      style={{
        background: "#212121",
        padding: "calc(12px + var(--inset-top)) 16px 14px calc(16px + var(--inset-left))",
      }}
    >
      <div className="k-line">
        <b className="k-grow k-cut">{user.isApiKeyValid ? user.playerName : "Zendra Kuvo"}</b>
        <span className="k-seg">
          {themeButtonDefinitions.map(([name, icon, label]) => (
            <IconButton
              key={name}
              icon={icon}
              label={`${label} theme`}
              isPressed={theme.currentTheme === name}
              onTap={() => theme.changeTheme(name)}
            />
          ))}
        </span>
      </div>
      <div className="k-line">
        <div className="k-grow">
          <ZctClock isLarge />
        </div>
        <NotificationBell />
      </div>
      {showApiRateInDrawer && <ApiCallMeter />}
      {the("SettingsProvider").showMemoryInDrawer && <MemoryMeter />}
    </div>
  );
});

/**
 * The bar and the figures both measure against the app's own limit: 19 calls fill 19 / 95, a fifth
 * of the bar. The line about waiting calls is left out while the queue is empty.
 */
function ApiCallMeter() {
  const controller = the("ApiCallerController");
  const callCount = useStreamValue(controller.callCountStream);
  const { queueLength, avgTime } = useStreamValue(controller.queueStatsStream);
  return (
    <>
      <div className="k-line k-t11 k-quiet">
        API{" "}
        <FillBar
          className="k-grow"
          size="thin"
          fraction={callCount / appCallLimitPerMinute}
          color="#90A4AE"
          accessibleName="API calls"
        />
        {callCount}/{appCallLimitPerMinute}
      </div>
      {queueLength > 0 && (
        <p className="k-t11 k-quiet">
          {queueLength} waiting, {Math.round(avgTime)} s on average
        </p>
      )}
    </>
  );
}

function MemoryMeter() {
  // Null until the first reading is complete, and again whenever a reading lacks a figure.
  const [memoryUse, setMemoryUse] = useState<{ app: number; device: number } | null>(null);
  useEffect(() => {
    const updateMemoryUse = async () => {
      const app = await MemoryInfo.getMemoryInfoDetailed();
      const device = await MemoryInfo.getDeviceMemoryInfo();
      // The device's total can come under either of two names, and the first that is neither null
      // nor undefined counts.
      const total = device?.totalMem ?? device?.total;
      // Without both figures there is no fraction to draw, and a total of 0 counts as missing,
      // which also prevents a division by zero. With 209,715,200 bytes for the app, the label
      // below says 200 MB.
      setMemoryUse(app?.totalPss && total ? { app: app.totalPss, device: total } : null);
    };
    // Takes the first reading right away instead of leaving it to the ticker.
    unawaited(updateMemoryUse(), "memory");
    // The returned value is the effect's cleanup, so dropping the return would leave the ticker
    // running after the meter has gone.
    return taskTicker.runEverySeconds(10, updateMemoryUse);
  }, []);
  if (!memoryUse) return null;
  return (
    <div className="k-line k-t11 k-quiet">
      RAM{" "}
      <FillBar
        className="k-grow"
        size="thin"
        fraction={memoryUse.app / memoryUse.device}
        color="#90A4AE"
        accessibleName="Memory of the app"
      />
      {Math.round(memoryUse.app / 2 ** 20)} MB
    </div>
  );
}
