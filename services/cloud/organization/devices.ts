// What the app of each member says of its computer.
import { z } from 'zod';
import type { Device } from '#team/policy/shared/leaving.ts';
import type { Cloud } from '../cloud.ts';

export const deviceTables = `
  CREATE TABLE IF NOT EXISTS organization_devices (
    orgId TEXT NOT NULL, installId TEXT NOT NULL, disk TEXT NOT NULL, appLock INTEGER NOT NULL, at INTEGER NOT NULL,
    PRIMARY KEY (orgId, installId));`;

export const device: z.ZodType<Omit<Device, 'at'> | undefined> = z
  .object({ disk: z.enum(['on', 'off', 'unknown']), appLock: z.boolean() })
  .optional();

export function noteDevice({ db, now }: Cloud, id: string, installId: string, { disk, appLock }: Omit<Device, 'at'>): void {
  db.prepare('INSERT OR REPLACE INTO organization_devices VALUES (?, ?, ?, ?, ?)').run(id, installId, disk, Number(appLock), now());
}

export function devicesOf({ db }: Cloud, id: string): Map<string, Device> {
  const rows = db.prepare<[string], Omit<Device, 'appLock'> & { installId: string; appLock: number }>(
    'SELECT * FROM organization_devices WHERE orgId = ?',
  );
  return new Map(rows.all(id).map(({ installId, disk, appLock, at }) => [installId, { disk, appLock: Boolean(appLock), at }]));
}
