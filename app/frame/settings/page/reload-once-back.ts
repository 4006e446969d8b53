import { version } from '#core/shared/server.ts';

/** Loads the window anew once the server answers again. A large book takes longer to open; before that, a browser would show its own error for good. */
export async function reloadOnceBack(): Promise<void> {
  const isBack = await fetch(version.path).then(
    () => true,
    () => false,
  );
  if (isBack) location.reload();
  else setTimeout(reloadOnceBack, 500);
}
