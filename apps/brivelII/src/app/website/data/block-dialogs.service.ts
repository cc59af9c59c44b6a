/*
 * Chooses the dialog that fits a block's type, fills it with the block's data and returns what the
 * dialog returns. Nothing is saved here, so the caller has to put the result into the block. For
 * the types that hold a list, null or undefined becomes an empty list first.
 */
import { inject, Service } from '@angular/core';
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
import { createTable } from './table-block';

const modalStyle = (id: string): ModalStyle => ({ id, cssClass: 'modal-fullscreen-center' });

/** Opens the dialogs for blocks that can't be edited directly on the page, such as pictures and documents. */
@Service()
export class BlockDialogsService {
  private readonly modals = inject(ModalService);

  /** Opens the dialog for this type of block. Returns the block's new data, or undefined if the person cancels. */
  async editBlockData(type: BlockType, data: unknown, tags: string[]): Promise<unknown> {
    // The type alone decides how the data is cast. Nothing checks the data at runtime, so both
    // must come from the same block.
    switch (type) {
      case 'IMAGES':
        return this.selectImages((data ?? []) as BlockImage[], tags);
      case 'LINKS': {
        const linkBlock = (data ?? []) as BlockLink[];
        return this.modals.open(linksBlock, { linkBlock }, modalStyle('add-links'));
      }
      case 'CONTACTS': {
        const contactList = (data ?? []) as BlockContact[];
        return this.modals.open(contactsBlock, { contactList }, modalStyle('edit-contacts'));
      }
      case 'DOCUMENTS': {
        const documents = (data ?? []) as SiteDocument[];
        return this.modals.open(
          documentsBlock,
          { documentsBlock: documents },
          modalStyle('document-uploads'),
        );
      }
      case 'FAQs':
        // A new FAQ block holds an empty string, which || turns into undefined, unlike ??.
        return this.editChatbotAnswer((data || undefined) as FaqBlockData | undefined);
      case 'TABLE':
        // Opens no dialog. Existing data is returned as it is, and null or undefined gives a new
        // table.
        return data ?? createTable();
      default:
        // Types that are edited on the page, such as TEXT, end here. The caller can't tell this
        // from a cancelled dialog.
        return undefined;
    }
  }

  private editChatbotAnswer(answer: FaqBlockData | undefined): Promise<FaqBlockData | undefined> {
    const inputs = {
      editIntentId: answer?.intentId ?? '',
      blockData: answer ? { isBlockEdit: true, blockData: answer } : undefined,
    };
    return this.modals.open(faqChatbot, inputs, { cssClass: 'modal-fullscreen-center' });
  }

  /**
   * A tap on the backdrop doesn't close this dialog, unlike the default of Ionic modals, so a
   * selection isn't lost by accident.
   */
  selectImages(images: BlockImage[], tags: string[]): Promise<SiteImage[] | undefined> {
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
      { ...modalStyle('image-upload'), backdropDismiss: false },
    );
  }
}
