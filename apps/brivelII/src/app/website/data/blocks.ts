import type { ContentBlock } from '@common/wire/website';

export type BlockType = ContentBlock['type'];

/**
 * The types of blocks that a page can contain, in the order in which the editor offers them. "FAQs" is only offered if
 * the club has a chatbot.
 */
export const blockTypes = [
  'TEXT',
  'HEADER',
  'IMAGES',
  'MEDIA & TEXT',
  'CONTACTS',
  'TABLE',
  'DOCUMENTS',
  'LINKS',
  'FAQs',
] as BlockType[];

/** Whether this type of block is edited directly on the page, and not in a dialog. */
export const isEditedInPlace = (type: string) => ['HEADER', 'TEXT', 'MEDIA & TEXT'].includes(type);

/** Creates a block, which is empty if no data is given. */
export function createBlock(type: BlockType, blockData?: unknown): ContentBlock {
  const emptyData = type === 'MEDIA & TEXT' ? { text: '', images: '', direction: 'leftRight' } : '';
  return { id: crypto.randomUUID(), type, blockData: blockData ?? emptyData } as ContentBlock;
}

/** Whether HTML contains nothing that readers can see. Pictures and embedded videos count as content. */
export function isBlankHtml(html: string): boolean {
  const content = html.replace(/<(?!img|iframe)[^>]*>|&nbsp;/g, '');
  return !content.trim();
}

/** Whether a block has no content yet, so that readers would only see an empty frame. */
export function isBlankBlock({ type, blockData }: ContentBlock): boolean {
  if (type === 'TABLE') {
    const { data: rows = [] } = blockData;
    return rows.flat().every((cell) => isBlankHtml(cell));
  }
  if (type === 'MEDIA & TEXT') return isBlankHtml(blockData.text) && !blockData.images.length;
  if (typeof blockData === 'string') return isBlankHtml(blockData);
  return Array.isArray(blockData) && !blockData.length;
}
