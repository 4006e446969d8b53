/** The desktop shell's way to unlock with a finger; a browser has none. */
export interface TouchId {
  status(): Promise<{ enrolled?: boolean }>;
  unlock(): Promise<{ ok: boolean; cancelled?: boolean; error?: string }>;
  /** Keeps the passphrase sealed, for a finger to open. */
  enroll(passphrase: string): Promise<{ ok: boolean; error?: string }>;
}

export function touchId(): TouchId | undefined {
  return (window as { zvTouchId?: TouchId }).zvTouchId;
}
