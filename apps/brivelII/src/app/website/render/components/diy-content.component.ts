import { Component, computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { EmailService } from '@app/shared/data/email.service';
import { isFileMissingError, SiteFilesReader } from '@app/shared/data/files/site-files';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Environment } from '@common/environment';
import { calcEvContactLabels, calcSportCode, isPublicEvent } from '@common/events';
import { hasRefusedToBeNamed } from '@common/members';
import { hasScore } from '@common/scores';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ContentBlock, PageLayout, SitePage } from '@common/wire/website';
import { isBlankBlock } from '../../data/blocks';
import { publicPageUrl, withoutLeadingSlash } from '../../data/site-links';
import { parseVideoFileName } from '../../data/site-video';
import { DrawnMembersService } from '../drawn-members.service';
import { createLoadingError, waitForData } from '../loaded';
import { PublishedBlockComponent } from '../published-block.component';
import { RecaptchaKeyService } from '../recaptcha-key.service';
import { cssPictureUrl, pageAddress, pictureSrcset, safeExternalUrl } from '../site-address';
import { headerPictureUrl, titleStyle } from '../site-banner.component';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import { SiteEventComponent, SiteResultComponent } from '../site-match.component';
import { recaptchaScript } from '../site-shell';
import { SiteWordPipe } from '../site-word.pipe';
import { include } from '../template-tags';
import { ARTICLES_BESIDE_ARTICLE } from './latest-news.component';

interface NewsletterField {
  name: string;
  label: string;
  type?: 'email';
}
const newsletterFieldsA: NewsletterField[] = [
  { name: 'name', label: 'Name' },
  { name: 'email', label: 'Email', type: 'email' },
  { name: 'club', label: 'Club Name' },
];
const newsletterFieldsB: NewsletterField[] = [
  { name: 'EMAIL', label: 'Email Address', type: 'email' },
  { name: 'FNAME', label: 'First Name' },
  { name: 'LNAME', label: 'Last Name' },
];

/**
 * All pages include the same list of the latest articles. This style hides the current article in that list, and shows
 * the next article instead.
 */
function hideCurrentArticleStyle({ url }: SitePage): string {
  const currentArticle = `.news-card[href$="/${encodeURI(withoutLeadingSlash(url))}"]`;
  const extraArticle = `.news-card:nth-child(${ARTICLES_BESIDE_ARTICLE + 1})`;
  const showExtra = `.article-side .list-news:has(${currentArticle}) ${extraArticle} { display: grid }`;
  const hideCurrent = `.article-side .list-news ${currentArticle}, .article-side:has(${currentArticle}:only-child) { display: none !important }`;
  return `<style>${showExtra} ${hideCurrent}</style>`;
}

/** Renders pages whose text was written by people: information pages, articles and match reports. */
@Component({
  selector: 'app-diy-content',
  imports: [
    DateTimePipe,
    PublishedBlockComponent,
    SafePipe,
    SiteEventComponent,
    SiteFrameComponent,
    SiteHtmlPipe,
    SiteResultComponent,
    SiteWordPipe,
  ],
  templateUrl: './diy-content.component.html',
})
export class DIYContentComponent extends SitePageComponent {
  private readonly emails = inject(EmailService);
  private readonly events = inject(EventFixtureService);
  private readonly files = inject(SiteFilesReader);
  private readonly labels = inject(ContactLabelService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly members = inject(DrawnMembersService);

  protected readonly tagTitle = inject(SiteLanguageService).tagTitle;

  private recaptchaKey = '';
  protected readonly templateData = signal<PageLayout | undefined>(undefined);
  protected readonly people = signal<ReadonlyMap<number, Contact>>(new Map());
  /** The event that a report is about. */
  protected readonly event = signal<EventFixture | undefined>(undefined);
  protected readonly teamName = signal('');
  protected readonly sportCodeId = signal(-1);
  protected readonly hasResult = computed(() => {
    const event = this.event();
    return !!event && hasScore(event);
  });
  /** Whether the club publishes a page for each event. */
  protected readonly hasEventPages = computed(() => !!this.club().sitesData?.sitesContent?.publishedEvents);

  protected readonly isArticle = computed(() => this.page().template !== 'Information');
  protected readonly parts = computed(() => this.templateData()?.subPages ?? []);
  protected readonly hasMenu = computed(() => this.parts().length > 1 || !!this.parts()[0]?.menuText);
  /** The creation date. A page without a text uses the current time. */
  protected readonly created = computed(() => {
    const { createdTimestamp, srcUrl } = this.page().data;
    const hasText = !!srcUrl;
    const defaultTime = hasText ? undefined : Date.now();
    return createdTimestamp ?? defaultTime;
  });
  protected readonly author = computed(() => this.people().get(this.authorId()));
  protected readonly pictureUrl = computed(() => {
    const picture = headerPictureUrl(this.page(), this.siteSettings(), this.club());
    return picture ?? '';
  });
  protected readonly headerImage = computed(() => cssPictureUrl(this.pictureUrl()));
  protected readonly wideImage = computed(() => cssPictureUrl(this.pictureUrl(), 1440));
  protected readonly articlePictureUrl = computed(
    () => this.pictureUrl() && toResizedImageUrl(this.pictureUrl(), 1440),
  );
  protected readonly pictureSrcset = computed(() => pictureSrcset(this.pictureUrl()));
  protected readonly titleStyle = computed(() => titleStyle(this.page().data['tabColour']));
  protected readonly isHelpCentre = computed(() => this.club().club === Environment.siteExtras.helpCentre);
  /** The form to subscribe to the newsletter. Undefined on all pages except "newsletter". */
  protected readonly newsletter = computed(() => {
    if (this.page().url !== 'newsletter') return undefined;

    // Only two websites have a newsletter. They are set in the environment.
    const { newsletterA, newsletterB } = Environment.siteExtras;
    const clubCode = this.club().club;
    if (!clubCode) return undefined;
    if (newsletterA.club === clubCode) {
      return { action: safeExternalUrl(newsletterA.action), fields: newsletterFieldsA };
    }
    if (newsletterB.club === clubCode) {
      const heading = 'Subscribe Now';
      return { action: safeExternalUrl(newsletterB.action), fields: newsletterFieldsB, heading };
    }
    return undefined;
  });
  /**
   * An extra text below each part of the page "counties". Only the club that is set in the environment has such a text.
   */
  protected readonly counties = computed(() => {
    const { club, heading, text } = Environment.siteExtras.counties;
    const isCountiesPage = this.page().url === 'counties' && !!club && club === this.club().club;
    return isCountiesPage ? { heading, text } : undefined;
  });
  protected readonly videoUrl = computed(() => {
    const { id, player } = parseVideoFileName(this.templateData()?.videoFileName ?? '_');
    const isValidId = /^[\w-]+$/.test(id);
    if (!isValidId) return undefined;

    const playerUrl = player === 'youtube' ? Environment.youtubePlayer : Environment.vimeoPlayer;
    return `${playerUrl}/${id}`;
  });
  protected readonly mailLink = computed(() => {
    const { title, url } = this.page();
    // Remove email addresses from the title, because the mail program would treat them as recipients.
    const subject = title.replace(/\S+@\S+/g, '').trim();
    const pageUrl = publicPageUrl(this.club(), encodeURI(url));
    return `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(pageUrl)}`;
  });
  protected readonly articleUrl = computed(() => pageAddress(this.page().url));
  protected readonly latestNews = include('latestNews');

  get bodyClass(): string {
    return this.isArticle() ? 'article-page' : 'info-page';
  }

  override scripts(): string {
    const script = recaptchaScript(this.recaptchaKey);
    return this.isArticle() ? script + hideCurrentArticleStyle(this.page()) : script;
  }

  override async loadData(): Promise<void> {
    const [recaptchaKey, layout] = await Promise.all([
      this.recaptchaService.getKey(this.club(), this.preview()),
      this.loadLayout(),
    ]);
    this.recaptchaKey = recaptchaKey;
    const allSubPages = layout?.subPages ?? [];
    // Articles only have one part.
    const subPages = this.isArticle() ? allSubPages.slice(0, 1) : allSubPages;
    const subPagesWithIds = await this.addEncryptedIds(subPages);
    this.templateData.set(layout && { ...layout, subPages: subPagesWithIds });
    await this.loadPeople(subPages);
    const { eventFixtureId } = this.page().data;
    if (eventFixtureId) {
      await this.loadEvent(eventFixtureId);
    }
  }

  /** Loads the author of an article, and the members whom the page shows as contacts. */
  private async loadPeople(subPages: PageLayout['subPages']): Promise<void> {
    const blocks = subPages.flatMap((subPage) => subPage.blocks);
    const contacts = blocks.flatMap((block) => (block.type === 'CONTACTS' ? block.blockData : []));
    const memberIds = contacts.map(({ userAccountId }) => userAccountId);
    if (this.isArticle()) {
      memberIds.push(this.authorId());
    }
    // Load the members again for each page, so that nobody is shown who has withdrawn their consent.
    const members = await this.members.loadMembers(memberIds);
    this.people.set(new Map([...members].filter(([, member]) => !hasRefusedToBeNamed(member))));
  }

  private async loadEvent(eventFixtureId: number): Promise<void> {
    const event = await this.events.getEventFixture(eventFixtureId);
    // If the event was deleted or isn't public, show the report without it.
    if (!event || !isPublicEvent(event)) return;

    const contactLabels = await waitForData(this.labels.allContactLabels, 'The teams');
    const teams = calcEvContactLabels(event, contactLabels);
    this.event.set(event);
    this.teamName.set(teams[0]?.name ?? '');
    this.sportCodeId.set(calcSportCode(this.club(), teams));
  }

  private authorId(): number {
    return Number(this.templateData()?.authorId) || this.page().authorId || 0;
  }

  /**
   * Loads the text of the page. Returns undefined if the page has no text. Throws if loading fails, so that the
   * published page isn't replaced by an empty one.
   */
  private async loadLayout(): Promise<PageLayout | undefined> {
    const { srcUrl } = this.page().data;
    if (!srcUrl) return undefined;

    try {
      const text = await this.files.readText(this.club(), `${srcUrl}.json`);
      return JSON.parse(text) as PageLayout;
    } catch (error) {
      if (isFileMissingError(error)) return undefined;
      throw createLoadingError('The text of the page');
    }
  }

  /** Adds an encrypted id to each member whom visitors can write to, and leaves out empty blocks. */
  private async addEncryptedIds(subPages: PageLayout['subPages']): Promise<PageLayout['subPages']> {
    return Promise.all(
      subPages.map(async (subPage) => {
        const blocks = subPage.blocks.filter((block) => !isBlankBlock(block));
        const blocksWithIds = await Promise.all(blocks.map((block) => this.addEncryptedIdsToBlock(block)));
        return { ...subPage, blocks: blocksWithIds };
      }),
    );
  }

  private async addEncryptedIdsToBlock(block: ContentBlock): Promise<ContentBlock> {
    if (block.type !== 'CONTACTS') return block;

    const entries = block.blockData.map(async (entry) => {
      if (!entry.canMessage) return entry;
      const encryptId = await this.emails.getEmbedEncryptedId(entry.userAccountId);
      return { ...entry, encryptId };
    });
    return { ...block, blockData: await Promise.all(entries) };
  }
}
