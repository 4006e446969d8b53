let guard: (() => Promise<boolean>) | undefined;

/** Sets who is asked before records leave the app as a file. Whoever says no tells the user why. */
export function guardDownloads(by: () => Promise<boolean>): void {
  guard = by;
}

let follower: ((name: string, file: Blob) => unknown) | undefined;

/** Sets who hears of every file that the user is handed. */
export function followDownloads(by: (name: string, file: Blob) => unknown): void {
  follower = by;
}

/** Whether records may be saved to a file now. */
export async function mayTakeOut(): Promise<boolean> {
  return !guard || guard();
}

/** Hands a file with records in it to the user; false where that may not be, which they were told then. */
export async function download(name: string, file: Blob): Promise<boolean> {
  if (guard && !(await guard())) return false;
  handOver(name, file);
  return true;
}

/** The same for a file that is meant for others or holds no records, such as an invite, a template or a quote. */
export function handOver(name: string, file: Blob): void {
  void follower?.(name, file);
  const link = Object.assign(document.createElement('a'), { href: URL.createObjectURL(file), download: name });
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
