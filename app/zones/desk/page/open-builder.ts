import { on } from '#core/page/handlers.ts';

export async function openBuilder(entityId: string, entityType: string, variant: string = ''): Promise<void> {
  await on
    ._roomOpen(entityId, entityType, { variant })
    .catch((error: Error) => on.showToast({ kind: 'error', title: 'Could not open the zone', msg: error.message }));
}
