/*
 * Builds a fixed catalogue of courses and tells which of them a player has completed or is taking.
 * The latest course is stored with its end time and counts as running or completed depending on
 * the clock, so nothing has to be written when it ends. Both API formats share that decision, and
 * the status icon makes the same comparison.
 */
import { requireOwnPlayer } from "../api_call.ts";
import { getSeededRandomNumber } from "../seeded_random.ts";
import type { Player } from "../state.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { daySeconds, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Ids of the courses that the player had completed before the latest one, see `latestCourse`. */
    earlierCourseIds: number[];
    /** The latest course with its end in epoch seconds, which may be in the past; null without one. */
    latestCourse: { id: number; until: number } | null;
  }
}

/** Subjects of the courses with a description. Each subject has three courses that build on each other. */
const courseSubjects = [
  ["Locks", "How a lock thinks"],
  ["Disguise", "Moustaches and beyond"],
  ["Maps", "Finding the way back"],
  ["Fitness", "Running away faster"],
  ["Bookkeeping", "Two sets of books"],
  ["First Aid", "Plasters and patience"],
  ["Machines", "What the red button does"],
  ["Law", "What not to sign"],
] as const;
const courseLevelNamePrefixes = ["Introduction to", "Practical", "Advanced"] as const;
/**
 * Ids follow from the positions in the lists, and the players' initial values refer to them, so a
 * new subject belongs at the end. For Disguise (s = 1) at the second level (t = 1), the id is 5,
 * the code "DIS2020", the cost 25,000, the duration 14 days and the prerequisite course 4.
 */
const courses = courseSubjects.flatMap(([subject, lesson], s) =>
  courseLevelNamePrefixes.map((tier, t) => ({
    id: s * 3 + t + 1,
    name: `${tier} ${subject}`,
    description: `${lesson}, part ${t + 1}.`,
    code: `${subject.slice(0, 3).toUpperCase()}${t + 1}${String(s + 1).padStart(2, "0")}0`,
    money_cost: [250, 25_000, 400_000][t]!,
    tier: t + 1,
    duration: [7, 14, 28][t]! * daySeconds,
    prerequisites: t === 0 ? [] : [s * 3 + t],
  })),
);

function getCompletedAndCurrentCourses(world: World, { latestCourse, earlierCourseIds }: Player) {
  // A course that ends exactly now is already completed.
  if (!latestCourse || latestCourse.until > world.nowSeconds())
    return { complete: earlierCourseIds, current: latestCourse };
  // Returns a new list and leaves the player unchanged. Code that gives the player another course
  // has to add the old id to `earlierCourseIds` itself, or the completed course is lost.
  return { complete: [...earlierCourseIds, latestCourse.id], current: null };
}

export const educationSubject: Subject = {
  initialPlayerValueGetters: {
    earlierCourseIds: createInitialValueGetterByOwnerName(
      () => ({ MaraQuill: [1, 2, 4, 10, 11, 16], PietNovice: [] }),
      (player) =>
        courses.map(({ id }) => id).filter((id) => getSeededRandomNumber("course", player.id, id) < player.level / 120),
    ),
    latestCourse: createInitialValueGetterByOwnerName(
      (now) => ({ MaraQuill: { id: 3, until: now + 3 * daySeconds + 5 * hourSeconds } }),
      () => null,
    ),
  },
  v1Selections: {
    user: {
      education(call) {
        // `current` is null once the course has ended, so the time left below is positive for a
        // running course and 0 otherwise.
        const { complete, current } = getCompletedAndCurrentCourses(call.world, requireOwnPlayer(call));
        return {
          education_current: current?.id ?? 0,
          education_timeleft: current ? current.until - call.world.nowSeconds() : 0,
          education_completed: complete,
        };
      },
    },
    zendra: { education: () => ({ education: new Map(courses.map(({ id, ...course }) => [String(id), course])) }) },
  },
  v2UserSelections: {
    education: {
      newFormat: ({ world, caller }) => {
        const { complete, current } = getCompletedAndCurrentCourses(world, caller);
        return { education: { complete, current } };
      },
    },
  },
  /** Tells the player that the latest course has ended. */
  getPlayerStatusIcons(world, { latestCourse }, isOwnPlayer) {
    // Other players don't see this icon, and it stays until `latestCourse` is replaced.
    if (!isOwnPlayer || !latestCourse || latestCourse.until > world.nowSeconds()) return [];
    // Relies on the stored id being in the catalogue; an unknown id would make this line throw.
    const { name } = courses.find(({ id }) => id === latestCourse.id)!;
    return [{ id: 20, title: "Education", description: `You have completed ${name}` }];
  },
};
