/** Types whose records belong to an account by its id, and may only name it when they come from outside. */
export const joined = ['contact', 'opportunity'] as const;
export type Joined = (typeof joined)[number];

export function isJoined(type: string): type is Joined {
  return (joined as readonly string[]).includes(type);
}
