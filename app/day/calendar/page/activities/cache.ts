import type { Activity } from '#book/notes/shared/activity.ts';

export interface Person {
  id: string;
  name: string;
  email?: string | undefined;
}

/** The activities of the record that was drawn last, by id. */
export let _activitiesCache: { [id: string]: Activity } = {};

/** The people who can be tagged on them. */
let people: readonly Person[] = [];

export function keepActivities(activities: readonly Activity[], contacts: readonly Person[]): void {
  _activitiesCache = Object.fromEntries(activities.map((activity) => [activity.id, activity]));
  people = contacts;
}

export function taggable(): readonly Person[] {
  return people;
}

export function peopleBy(ids: readonly string[]): Person[] {
  return people.filter(({ id }) => ids.includes(id));
}
