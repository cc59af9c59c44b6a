import type { ContentBlock } from '@common/wire/website';

export type BlockType = ContentBlock['type'];

/** In the order in which they are offered; questions only where the club has an assistant. */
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

/** These are written in their place. */
export const isTyped = (type: string) => ['HEADER', 'TEXT', 'MEDIA & TEXT'].includes(type);

/** A block as it is when it is added. */
export function newBlock(type: BlockType, blockData?: unknown): ContentBlock {
  const plain = type === 'MEDIA & TEXT' ? { text: '', images: '', direction: 'leftRight' } : '';
  return { id: crypto.randomUUID(), type, blockData: blockData ?? plain } as ContentBlock;
}

const isBlank = (text: string) => !text.replace(/<(?!img|iframe)[^>]*>|&nbsp;/g, '').trim();

/** Nobody has filled it in yet, and readers would only see its frame. */
export function isBlankBlock({ type, blockData }: ContentBlock): boolean {
  if (type === 'TABLE') {
    const { data = [] } = blockData;
    return data.flat().every(isBlank);
  }
  if (type === 'MEDIA & TEXT') return isBlank(blockData.text) && !blockData.images.length;
  return typeof blockData === 'string' ? isBlank(blockData) : Array.isArray(blockData) && !blockData.length;
}
