/*
 * Displays a website page in the app, together with its picture, author, linked event and ways to
 * share it. The layout and the event can be passed in; otherwise, resources load them for the
 * current page. From the layout, computed signals derive the visible parts, the menu, the video
 * and the author, so a new page or club updates the whole view. The remaining methods open modals
 * for the author and event, or scroll to a part.
 */
import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { eventModal } from '@app/events/events.screens';
import { contactDetail } from '@app/member/member.screens';
import { toExternalUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { FilmComponent } from '@app/shared/components/film.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { withoutStockImages } from '@common/branding';
import { isDeletedMember } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage, SiteSettings } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { isBlankBlock } from '../data/blocks';
import { ContentReaderService } from '../data/content-reader.service';
import { PageSharingService } from '../data/page-sharing.service';
import { publicPageUrl } from '../data/site-links';
import { parseVideoFileName } from '../data/site-video';
import { tagNameOrKey } from '../data/tag-groups';
import { SiteBlocksComponent } from './site-blocks.component';

/** Shows a page of the club's website within the app. */
@Component({
  selector: 'app-diy-content-reader',
  imports: [
    ionic,
    DateTimePipe,
    EventCardComponent,
    FilmComponent,
    LoadingStateComponent,
    SafePipe,
    SiteBlocksComponent,
    TranslatePipe,
  ],
  templateUrl: './diy-content-reader.component.html',
  styleUrl: './diy-content-reader.component.css',
})
export class DIYContentReaderComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly events = inject(EventFixtureService);
  private readonly modals = inject(ModalService);
  private readonly reader = inject(ContentReaderService);
  private readonly sharing = inject(PageSharingService);
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels);

  protected readonly tagName = tagNameOrKey;

  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();
  readonly siteSettings = input<SiteSettings>({});
  /** The page's text. Without this input, the component loads it. */
  readonly templateData = input<PageLayout>();
  /** The event that the page is about. Without this input, the component loads it. */
  readonly event = input<EventFixture>();
  /** True for a guide in the app's demos. It has no buttons to share it. */
  readonly isGuide = input(false);

  /** Undefined while the text is loading, null if the page has none. */
  protected readonly layout = computed(
    () => this.templateData() ?? (this.layoutResource.hasValue() ? this.layoutResource.value() : undefined),
  );
  protected readonly layoutResource = resource({
    // Undefined params keep the resource idle, so a layout that was passed in isn't loaded again.
    // A change of the page or club starts a new load.
    params: () => (this.templateData() ? undefined : { page: this.page(), club: this.club() }),
    // A resource can't tell an undefined result from one that hasn't arrived. Null counts as a
    // value, so a page without text doesn't seem to load forever.
    loader: async ({ params: { page, club } }) => (await this.reader.getLayout(page, club)) ?? null,
  });
  /**
   * Every template other than 'Information' is treated as an article, with one part and without a
   * menu.
   */
  protected readonly isArticle = computed(() => this.page().template !== 'Information');
  /** The parts of the page without empty blocks. Articles only have one part. */
  protected readonly parts = computed(() => {
    // Both a layout that is still loading and a missing one give an empty list.
    const allParts = this.layout()?.subPages ?? [];
    const parts = this.isArticle() ? allParts.slice(0, 1) : allParts;
    return parts.map((part) => {
      // Blank blocks are removed before isEmpty and hasMenu are computed. A part whose blocks are
      // all blank still remains as a part.
      const blocks = part.blocks.filter((block) => !isBlankBlock(block));
      return { ...part, blocks };
    });
  });
  /**
   * A page with a single part only gets a menu if that part has a menu text. With two or more
   * parts there is a menu even without such texts.
   */
  protected readonly hasMenu = computed(() => {
    const [firstPart, ...otherParts] = this.parts();
    const hasSeveralParts = otherParts.length > 0;
    return !this.isArticle() && (hasSeveralParts || !!firstPart?.menuText);
  });
  /**
   * Also true while the text is loading, so this signal alone doesn't mean that the page has no
   * content.
   */
  protected readonly isEmpty = computed(() => !this.parts().some(({ blocks }) => blocks.length));
  protected readonly video = computed(() => {
    const name = this.isArticle() ? this.layout()?.videoFileName : undefined;
    return name ? parseVideoFileName(name) : undefined;
  });
  /** The address of a picture that couldn't be loaded, for example from another website. */
  protected readonly failedPictureUrl = signal('');
  /**
   * Takes the first picture that exists: the page's own, then the site's default, then the club's
   * banner without stock images.
   */
  protected readonly pictureUrl = computed(() => {
    const { bannerImageUrl } = this.page();
    // The address can be the text 'null' instead of a missing value. It must not win over the
    // default picture.
    const pagePicture = bannerImageUrl === 'null' ? '' : bannerImageUrl;
    const defaultPicture = this.siteSettings().defaultHeaderImage;
    const picture = pagePicture || defaultPicture || withoutStockImages(this.club()).bannerImage;
    const url = picture ? toSafeImageUrl(picture) : '';
    // Compares the final address, so failedPictureUrl has to hold the address that was displayed
    // and not the one stored in the page. A page with a different picture is shown normally,
    // without resetting the signal.
    return url === this.failedPictureUrl() ? '' : url;
  });
  /** Not displayed. `author` reads this signal, so that it is computed again when more members have loaded. */
  private readonly addressBookContacts = toSignal(this.addressBook.viewAddressBook);
  protected readonly author = computed(() => {
    this.addressBookContacts();
    // The layout's author comes first. A missing or empty id becomes NaN or 0, and the id of the
    // page is used instead.
    const authorId = Number(this.layout()?.authorId) || this.page().authorId || 0;
    const author = authorId > 0 ? this.addressBook.getContactSync(authorId) : undefined;
    // Someone who has been deleted isn't shown as the author, and neither is a member who hasn't
    // been loaded yet.
    const isMember = !!author && !isDeletedMember(author);
    return isMember ? author : undefined;
  });
  private readonly eventResource = resource({
    // Nothing is loaded if the event was passed in or if the page has no event id.
    params: () => (this.event() ? undefined : this.page().data.eventFixtureId),
    loader: ({ params: id }) => this.events.getEventFixture(id),
  });
  protected readonly linkedEvent = computed(() => {
    const loadedEvent = this.eventResource.hasValue() ? this.eventResource.value() : undefined;
    // The input wins over the loaded event. An empty result such as null becomes undefined, so
    // users of this signal have one case to check.
    return this.event() ?? (loadedEvent || undefined);
  });
  protected readonly canBeShared = computed(() => !this.isGuide() && isPublicPage(this.page()));

  /** Returns the public address of another page, so that links open the published website. */
  protected readonly publicUrlOf = (page: string) => toExternalUrl(publicPageUrl(this.club(), page));

  /**
   * The function reads the page and club when the task runs. Required inputs have no value yet
   * while the class is being created, and reading them then would throw an error.
   */
  protected readonly share = new Task(() => this.sharing.share(this.page(), this.club()));
  protected readonly copyLink = new Task(() => this.sharing.copyLink(this.page(), this.club()));

  protected async showAuthor(contactId: number): Promise<void> {
    await this.modals.open(contactDetail, { contactId }, sidePanel);
  }

  protected async showEvent({ eventFixtureId }: EventFixture): Promise<void> {
    await this.modals.open(eventModal, { eventFixtureId, justDayCal: false }, sidePanel);
  }

  protected scrollToPart(part: Element | undefined): void {
    // The part may be undefined if its element isn't on the page, and then nothing scrolls.
    part?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  }
}
