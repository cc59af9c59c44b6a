import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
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
import { linkPages } from '../data/page-links';
import { videoOf } from '../data/site-video';
import { headColour, leastWidth } from '../data/table-block';

/** What the author of a page put into it, one block below the other. */
@Component({
  selector: 'app-site-blocks',
  imports: [ionic, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './site-blocks.component.html',
  styleUrl: './site-blocks.component.css',
  host: { '(click)': 'toHeading($event)' },
})
export class SiteBlocksComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly moreInfo = inject(MoreInfoService);

  /** Members come bit by bit. */
  private readonly known = toSignal(this.addressBook.viewAddressBook);

  readonly blocks = input.required<ContentBlock[]>();
  /** Where a link to another page of the same site leads; without an answer it isn't shown. */
  readonly addressOf = input<(page: string) => string | undefined>(() => undefined);
  /** Opens another page of the same site within the app, instead of its address. */
  readonly openPage = input<(page: string) => unknown>();

  protected readonly address = toSafeImageUrl;
  protected readonly anchor = toAnchorText;
  protected readonly colour = headColour;
  protected readonly leastWidth = leastWidth;

  /** A text whose links to the site's other pages lead there from the app, too. */
  protected linked(text: string): string {
    return linkPages(text, (link, page) => {
      const address = this.addressOf()(page);
      if (address === undefined) return link.removeAttribute('href');
      link.href = address;
      link.target = '_blank';
    });
  }

  /** A link may name a heading of the same page, which the app would take for an address of its own. */
  protected toHeading(tap: Event): void {
    const link = (tap.target as Element).closest('a');
    const [sign, ...name] = decodeUriSafely(link?.getAttribute('href') ?? '');
    if (sign !== '#') return;

    tap.preventDefault();
    const blocks = tap.currentTarget as Element;
    const heads = (blocks.closest('app-diy-content-reader') ?? blocks).querySelectorAll<HTMLElement>(
      '[data-name]',
    );
    const head = [...heads].find(({ dataset }) => dataset['name'] === name.join(''));
    head?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  }

  protected isVideo({ tags }: BlockImage): boolean {
    return tags?.[0] === 'video';
  }

  protected async playVideo({ fileName = '' }: BlockImage): Promise<void> {
    const { id, player } = videoOf(fileName);
    await this.moreInfo.previewVideo(id, player);
  }

  protected people(block: BlockContact[]) {
    this.known();
    return block.flatMap((entry) => {
      const contact = this.addressBook.getContactSync(entry.userAccountId);
      return contact && !isDeletedMember(contact) ? [{ ...entry, contact }] : [];
    });
  }

  protected async message({ userAccountId }: BlockContact): Promise<void> {
    await this.chatOpener.findAndOpenStandardChat(userAccountId, true);
  }

  protected download(source: string): string | undefined {
    return toExternalUrl(toMediaUrl(siteMediaFile(source)));
  }

  protected href({ page, externalDestination }: BlockLink): string | undefined {
    return externalDestination ? toExternalUrl(page) : this.addressOf()(page);
  }
}
