import { promisify } from 'node:util';
import { deflateRaw, inflateRaw } from 'node:zlib';

/** A record as a computer leaves it for the one that may replace it; what all features leave has one limit. */
export async function packed(record: object): Promise<string> {
  return (await promisify(deflateRaw)(JSON.stringify(record))).toString('base64');
}
export async function unpacked<Kept>(text: string): Promise<Kept> {
  return JSON.parse((await promisify(inflateRaw)(Buffer.from(text, 'base64'))).toString()) as Kept;
}
