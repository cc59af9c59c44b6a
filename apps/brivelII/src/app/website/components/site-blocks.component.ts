import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { toExternalUrl, toMediaUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { siteMediaFile, toAnchorText } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { isDeletedMember } from '@common/members';
import { decodeUriSafely } from '@common/parse-url';
import type { BlockContact, BlockImage, BlockLink, ContentBlock } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { replacePageLinks } from '../data/page-links';
import { parseVideoFileName } from '../data/site-video';
import { headerColour, minTableWidth } from '../data/table-block';

/** Shows the blocks of a page, one below the other. */
@Component({
  selector: 'app-site-blocks',
  imports: [ionic, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './site-blocks.component.html',
  styleUrl: './site-blocks.component.css',
  host: { '(click)': 'scrollToHeading($event)' },
})
export class SiteBlocksComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly moreInfo = inject(MoreInfoService);

  /** Not displayed. The contacts read this signal, so that they are updated when more members have loaded. */
  private readonly addressBookContacts = toSignal(this.addressBook.viewAddressBook);

  readonly blocks = input.required<ContentBlock[]>();
  /** Returns the address of another page of the same website. If it returns nothing, the link isn't shown. */
  readonly pageUrlOf = input<(page: string) => string | undefined>(() => undefined);
  /** Opens another page of the same website within the app, instead of following the link. */
  readonly openPage = input<(page: string) => unknown>();

  protected readonly pictureUrl = toSafeImageUrl;
  protected readonly anchor = toAnchorText;
  protected readonly colour = headerColour;
  protected readonly minTableWidth = minTableWidth;

  /** Adds the addresses to links that lead to other pages of the website. */
  protected addPageLinks(text: string): string {
    return replacePageLinks(text, (link, page) => {
      const url = this.pageUrlOf()(page);
      if (url === undefined) {
        link.removeAttribute('href');
      } else {
        link.href = url;
        link.target = '_blank';
      }
    });
  }

  /**
   * Scrolls to a heading on this page if the link leads to one. Otherwise the app would look for a route with this
   * name.
   */
  protected scrollToHeading(tap: Event): void {
    const link = (tap.target as Element).closest('a');
    const href = decodeUriSafely(link?.getAttribute('href') ?? '');
    const leadsToHeading = href.startsWith('#');
    if (!leadsToHeading) return;

    tap.preventDefault();
    const headingName = href.slice(1);
    const blocks = tap.currentTarget as Element;
    const wholePage = blocks.closest('app-diy-content-reader') ?? blocks;
    const headings = wholePage.querySelectorAll<HTMLElement>('[data-name]');
    const heading = [...headings].find(({ dataset }) => dataset['name'] === headingName);
    heading?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  }

  protected isVideo({ tags }: BlockImage): boolean {
    return tags?.[0] === 'video';
  }

  protected async playVideo({ fileName = '' }: BlockImage): Promise<void> {
    const { id, player } = parseVideoFileName(fileName);
    await this.moreInfo.previewVideo(id, player);
  }

  /** The members in a block with contacts, without those who have left the club. */
  protected existingContacts(entries: BlockContact[]) {
    this.addressBookContacts();
    return entries.flatMap((entry) => {
      const contact = this.addressBook.getContactSync(entry.userAccountId);
      return contact && !isDeletedMember(contact) ? [{ ...entry, contact }] : [];
    });
  }

  protected async openChat({ userAccountId }: BlockContact): Promise<void> {
    await this.chatOpener.closeModalsAndOpenChat(userAccountId);
  }

  protected documentUrl(source: string): string | undefined {
    return toExternalUrl(toMediaUrl(siteMediaFile(source)));
  }

  protected linkUrl({ page, externalDestination }: BlockLink): string | undefined {
    return externalDestination ? toExternalUrl(page) : this.pageUrlOf()(page);
  }
}
