import { inject, Injectable } from '@angular/core';
import { type ModalStyle, ModalService } from '@app/shared/modal.service';
import type {
  BlockContact,
  BlockImage,
  BlockLink,
  FaqBlockData,
  SiteDocument,
  SiteImage,
} from '@common/wire/website';
import { contactsBlock, documentsBlock, faqChatbot, linksBlock, siteImageLibrary } from '../website.screens';
import type { BlockType } from './blocks';
import { newTable } from './table-block';

const look = (id: string): ModalStyle => ({ id, cssClass: 'modal-fullscreen-center' });

/** Opens dialogs for the blocks of a page that aren't edited in place. */
@Injectable({ providedIn: 'root' })
export class BlockDialogsService {
  private readonly modals = inject(ModalService);

  /** Opens the dialog for a block. Returns its new data, or undefined if the person cancels. */
  async fill(type: BlockType, data: unknown, tags: string[]): Promise<unknown> {
    switch (type) {
      case 'IMAGES':
        return this.images((data ?? []) as BlockImage[], tags);
      case 'LINKS':
        return this.modals.open(linksBlock, { linkBlock: (data ?? []) as BlockLink[] }, look('add-links'));
      case 'CONTACTS': {
        const contactList = (data ?? []) as BlockContact[];
        return this.modals.open(contactsBlock, { contactList }, look('edit-contacts'));
      }
      case 'DOCUMENTS': {
        const inputs = { documentsBlock: (data ?? []) as SiteDocument[] };
        return this.modals.open(documentsBlock, inputs, look('document-uploads'));
      }
      case 'FAQs': {
        const known = (data || undefined) as FaqBlockData | undefined;
        const blockData = known && { isBlockEdit: true, blockData: known };
        return this.modals.open(
          faqChatbot,
          { editIntentId: known?.intentId ?? '', blockData },
          { cssClass: 'modal-fullscreen-center' },
        );
      }
      case 'TABLE':
        return data ?? newTable();
      default:
        return undefined;
    }
  }

  images(images: BlockImage[], tags: string[]): Promise<SiteImage[] | undefined> {
    return this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: images as SiteImage[],
        singleImage: false,
        heading: 'website.images.image',
        allowVideo: true,
        saveButton: 'Done',
        purpose: 'article',
        tags,
      },
      { ...look('image-upload'), backdropDismiss: false },
    );
  }
}
