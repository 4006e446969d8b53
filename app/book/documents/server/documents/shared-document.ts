import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _SHARE_DOC_BYTES_MAX } from '../../shared/document.ts';
import type { ShareNode } from '../door.ts';
import { fileBytes } from './filing.ts';

const slackBytes = 1024;

export async function _shareMaterializeDocNode<Node extends ShareNode>(app: App, node: Node, roomId: string): Promise<Node> {
  const { data, ...payload } = node.payload ?? {};
  if (node.entityType !== 'document' || !data) return node;
  try {
    const bytes = Buffer.from(String(data), 'base64');
    if (!bytes.length || bytes.length > _SHARE_DOC_BYTES_MAX + slackBytes) return { ...node, payload };
    const sent = { filename: firstText(payload, 'filename') || node.label || 'file', mimeType: firstText(payload, 'mimeType') };
    const given = firstText(payload, 'docCategory');
    const document = await fileBytes(
      app,
      { ...sent, entityType: 'shared_room', entityId: roomId },
      bytes,
      given ? { docCategory: given } : {},
    );
    const { id, filename, mimeType, size, docCategory = '' } = document;
    app.log(`[share] materialised shared document ${filename} (${size} bytes) in ${roomId}`);
    const uploadedAt = firstText(payload, 'uploadedAt') || document.uploadedAt;
    return { ...node, payload: { id, filename, mimeType, size, uploadedAt, docCategory, sharedFromId: firstText(payload, 'id') } };
  } catch (error) {
    app.log(`[share] could not materialise shared document: ${reasonOf(error)}`);
    return { ...node, payload };
  }
}
