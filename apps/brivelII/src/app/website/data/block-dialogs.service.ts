import { inject, Injectable } from '@angular/core';
import { type Look, ModalService } from '@app/shared/modal.service';
import type { BlockContact, BlockImage, BlockLink, ContentBlock, SiteImage } from '@common/wire/website';
import { contactsBlock, linksBlock, siteImageLibrary, tableBlock } from '../website.screens';
import type { TableData } from './table-block';

export const blockTypes = ['HEADER', 'TEXT', 'MEDIA & TEXT', 'IMAGES', 'LINKS', 'TABLE', 'CONTACTS'] as const;
export type BlockType = (typeof blockTypes)[number];

/** These are written in their place. */
export const isTyped = (type: string) => ['HEADER', 'TEXT', 'MEDIA & TEXT'].includes(type);

const look = (id: string): Look => ({ id, cssClass: 'modal-fullscreen-center' });

/** Fills the blocks of a page that aren't typed. */
@Injectable({ providedIn: 'root' })
export class BlockDialogsService {
  private readonly modals = inject(ModalService);

  /** What the person made of the block's data; nothing when they turned back. */
  async fill(type: BlockType, data: unknown, tags: string[]): Promise<unknown> {
    if (type === 'IMAGES') return this.images((data ?? []) as BlockImage[], tags);
    if (type === 'LINKS') {
      return this.modals.open(linksBlock, { linkBlock: (data ?? []) as BlockLink[] }, look('add-links'));
    }
    if (type === 'TABLE') {
      return this.modals.open(tableBlock, { tableBlock: data as TableData | undefined }, look('add-links'));
    }
    const contactList = (data ?? []) as BlockContact[];
    return this.modals.open(contactsBlock, { contactList }, look('edit-contacts'));
  }

  images(images: BlockImage[], tags: string[]): Promise<SiteImage[] | undefined> {
    return this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: images as SiteImage[],
        ...{ singleImage: false, heading: 'website.images.image', allowVideo: true },
        ...{ saveButton: 'Done', purpose: 'article', tags },
      },
      { ...look('image-upload'), backdropDismiss: false },
    );
  }
}

/** A block as it is when it is added. */
export function newBlock(type: BlockType, blockData?: unknown): ContentBlock {
  const plain = type === 'MEDIA & TEXT' ? { text: '', images: '', direction: 'leftRight' } : '';
  return { id: crypto.randomUUID(), type, blockData: blockData ?? plain } as ContentBlock;
}
