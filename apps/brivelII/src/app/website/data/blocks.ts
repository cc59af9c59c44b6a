import type { ContentBlock } from '@common/wire/website';

export type BlockType = ContentBlock['type'];

/**
 * The types of blocks, in the order in which they are offered. Questions are only available if the club has a chatbot.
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

/** Whether this type of block is edited in place. */
export const isTyped = (type: string) => ['HEADER', 'TEXT', 'MEDIA & TEXT'].includes(type);

/** Creates an empty block. */
export function newBlock(type: BlockType, blockData?: unknown): ContentBlock {
  const plain = type === 'MEDIA & TEXT' ? { text: '', images: '', direction: 'leftRight' } : '';
  return { id: crypto.randomUUID(), type, blockData: blockData ?? plain } as ContentBlock;
}

const isBlank = (text: string) => !text.replace(/<(?!img|iframe)[^>]*>|&nbsp;/g, '').trim();

/** Whether a block has no content yet. Readers would only see its frame. */
export function isBlankBlock({ type, blockData }: ContentBlock): boolean {
  if (type === 'TABLE') {
    const { data = [] } = blockData;
    return data.flat().every(isBlank);
  }
  if (type === 'MEDIA & TEXT') return isBlank(blockData.text) && !blockData.images.length;
  return typeof blockData === 'string' ? isBlank(blockData) : Array.isArray(blockData) && !blockData.length;
}
