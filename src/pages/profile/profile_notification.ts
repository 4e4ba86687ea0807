/** What the player can be alerted to from the dashboard, and the number that its notification has. */
export const profileNotifications = {
  travel: 201,
  energy: 101,
  nerve: 102,
  life: 103,
  hospital: 107,
  jail: 108,
  drugs: 104,
  medical: 105,
  education: 113,
  virus: 114,
  booster: 106,
  rankedWar: 109,
  raceStart: 110,
} as const;

export type ProfileNotification = keyof typeof profileNotifications;
