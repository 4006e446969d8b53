import type { Platform } from '../platform.ts';
export async function makeElectron(_dataDir: string): Promise<Platform> { throw new Error('soon'); }
