import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { _freshInstallStorageType } from './storage-type.ts';

test('only record files of the older form keep an install on them', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-'));
  expect(_freshInstallStorageType(join(folder, 'missing'))).toBe('sqlite');
  writeFileSync(join(folder, 'config.json'), '{}');
  expect(_freshInstallStorageType(folder)).toBe('sqlite');
  writeFileSync(join(folder, 'company.JSON'), '[]');
  expect(_freshInstallStorageType(folder)).toBe('json');
  expect(_freshInstallStorageType(join(folder, 'company.JSON'))).toBe('json');
  rmSync(folder, { recursive: true });
});
