// The rooms service: holds each published zone, serves it to its readers and keeps what they do for its owner.
import type { CloudService } from '../cloud.ts';
import { tables } from './tables.ts';

export const rooms: CloudService = { tables, endpoints: [] };
