import { CdkDrag, CdkDragHandle, CdkDropList } from '@angular/cdk/drag-drop';
import {
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  type OnInit,
  resource,
  signal,
  viewChild,
  ViewEncapsulation,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { internalLink } from '@app/chats/data/link-targets';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup, markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { FilmComponent } from '@app/shared/components/film.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { contrastingTextColour, parseColour, readableTextColour } from '@common/colours';
import { Environment } from '@common/environment';
import { fullName, isLive } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import type { PageTag, SitePage, SubPage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { fromEvent } from 'rxjs';
import { BlockKindsComponent } from '../components/block-kinds.component';
import { PageBlockComponent } from '../components/page-block.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { WrittenDirective } from '../components/written.directive';
import { BlockDialogsService } from '../data/block-dialogs.service';
import { type BlockType, blockTypes, isTyped, newBlock } from '../data/blocks';
import { pageAt } from '../data/page-address';
import { PageDraft } from '../data/page-draft';
import { PublishService } from '../data/publish.service';
import { ReportStatusService } from '../data/report-status.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { SiteTourService } from '../data/site-tour.service';
import { videoOf } from '../data/site-video';
import { SiteWriter } from '../data/site-writer';
import { TablePlace } from '../data/table-place';
import { fixedTags, tagName } from '../data/tag-groups';
import { WebImagesService } from '../data/web-images.service';
import { fixedTag, teamTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { addContent, pageTags, siteImageLibrary } from '../website.screens';

const tagKey = ({ type, tagTitle, tagDataId }: PageTag) =>
  tagDataId === null ? `${type}:${tagTitle}` : String(tagDataId);
/** A long timeout, because the connection at a sports ground can be slow. */
const SAVE_TIMEOUT_MS = MINUTE_MS;

/** The editor for pages, articles and reports. It looks like the published page. */
@Component({
  selector: 'app-diy-layout-one',
  imports: [
    ionic,
    BlockKindsComponent,
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    ColorPickerComponent,
    DateTimePipe,
    FilmComponent,
    FormsModule,
    PageBlockComponent,
    SitePreviewComponent,
    TranslatePipe,
    UserImageComponent,
    WrittenDirective,
  ],
  templateUrl: './page-editor.page.html',
  styleUrl: './page-editor.page.css',
  // The styles also apply to the components inside.
  encapsulation: ViewEncapsulation.None,
  providers: [PageDraft, TablePlace],
  host: {
    '[class.club]': '!!colours()',
    '(click)': 'stopEditingBlock($event)',
    '(focusin)': 'stopEditingBlock($event)',
    '(keydown.escape)': 'stopEditingField($event)',
    '[style.--club-first]': 'colours()?.primary',
    '[style.--club-second]': 'colours()?.secondary',
    '[style.--on-first]': 'textOnFirst()',
  },
})
export class DiyLayoutOnePage extends ModalScreen<boolean> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly dialogs = inject(BlockDialogsService);
  private readonly events = inject(EventFixtureService);
  private readonly images = inject(WebImagesService);
  private readonly language = inject(LanguageService);
  private readonly partListElement = viewChild<ElementRef<HTMLElement>>('parts');
  private readonly loader = inject(LoaderService);
  private readonly everybody = inject(EverybodyService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly publishing = inject(PublishService);
  private readonly reports = inject(ReportStatusService);
  private readonly resolution = inject(ResolutionService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly tours = inject(SiteTourService);
  private readonly account = inject(UserAccountService);
  protected readonly draft = inject(PageDraft);

  readonly webPage = input.required<SitePage>();

  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly colours = computed(() => {
    const colours = this.club().sitesData?.siteColours;
    return colours && Object.values(colours).every((colour) => parseColour(colour)) ? colours : undefined;
  });
  protected readonly textOnFirst = computed(() =>
    readableTextColour(this.colours()?.primaryContrast, this.colours()?.primary),
  );
  protected readonly canEditWebsite = inject(SiteWriter).mayEdit(this.clubs.getCurrentClub());

  protected readonly isPreview = signal(false);
  /** The address of the page that the preview renders as on the website. It is empty while there is no such preview. */
  protected readonly previewedUrl = signal('');
  protected readonly previewShape = signal<'desktop' | 'phone'>('desktop');
  protected readonly isReadOnly = computed(() => this.isPreview() || !!this.draft.holder());
  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly insertionIndex = signal(-1);
  /** The chatbot's questions concern the whole website, so only webmasters can edit them. */
  protected readonly hasBot = computed(
    () => this.canEditWebsite && Environment.websiteClubs.assistant.includes(this.club().club),
  );
  protected readonly firstBlockTypes = blockTypes.filter(
    (type) => type !== 'TEXT' && (type !== 'FAQs' || this.hasBot()),
  );
  protected readonly canChangeTitleColour = computed(() =>
    Environment.websiteClubs.titleColour.includes(this.club().club),
  );
  protected readonly tabColour = computed(() => {
    const colour = String(this.draft.page()?.data['tabColour'] ?? '');
    return parseColour(colour) ? colour : undefined;
  });
  protected readonly titleTextColour = computed(() => {
    const colour = this.tabColour();
    return colour && contrastingTextColour(colour);
  });
  /** The background of the title, unless the page has its own colour. */
  protected readonly defaultTitleColour = computed(
    () => this.colours()?.primary ?? this.club().branding.bgColor ?? null,
  );
  protected readonly saveState = computed(() => {
    if (this.draft.holder()) return this.createSaveState('lock.locked', 'lock-closed-outline');

    const state = this.draft.state();
    if (state === 'saving') return this.createSaveState('editor.saving', 'ellipsis-horizontal');
    if (state === 'offline') return this.createSaveState('editor.offline', 'cloud-offline-outline', true);
    if (state === 'refused') return this.createSaveState('editor.unsaved', 'cloud-offline-outline', true);

    const time = state ? this.dates.toFormat(state, 'HH:mm') : '';
    return time
      ? this.createSaveState('editor.savedAt', 'checkmark', false, time)
      : { text: '', icon: '', isUnsafe: false };
  });

  protected readonly hasPartList = computed(
    () => !this.isReadOnly() || this.draft.subPages().length > 1 || !!this.draft.subPages()[0]?.menuText,
  );
  /** The named parts of the page. A single part without a name needs no menu. */
  protected readonly namedParts = computed(() => {
    const parts = this.draft.subPages();
    return parts.length > 1 || parts[0]?.menuText ? parts : [];
  });
  /** True if nothing has been written yet. */
  protected readonly isNew = computed(() => {
    const [first, ...others] = this.draft.blocks();
    return !others.length && first?.type === 'TEXT' && !first.blockData;
  });
  /** True if an article has no content for readers. */
  private readonly isEmptyArticle = computed(
    () => (this.isNew() || !this.draft.blocks().length) && !this.headerVideo() && this.draft.isNews(),
  );
  /** The address of a picture that couldn't be loaded, for example from another website. */
  protected readonly brokenImageUrl = signal('');
  protected readonly headerImage = computed(() => {
    const source = this.draft.page()?.bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    const address = source ? toSafeImageUrl(source) : '';
    return address === this.brokenImageUrl() ? '' : address;
  });
  protected readonly headerVideo = computed(() => {
    const name = this.draft.layout()?.videoFileName;
    return name ? videoOf(name) : undefined;
  });
  protected readonly author = computed(() => {
    const id = Number(this.draft.layout()?.authorId);
    const contact = id ? this.contact(id) : undefined;
    return contact ? fullName(contact) : '';
  });
  /** `contact()` reads this signal, so that the author's name appears as soon as more members are loaded. */
  private readonly loadedMembers = toSignal(this.addressBook.viewAddressBook);
  protected readonly articleDate = computed(() => this.draft.page()?.data.createdTimestamp ?? Date.now());
  protected readonly dateFieldValue = computed(() => this.dates.toFormat(this.articleDate(), 'yyyy-MM-dd'));
  protected readonly articleDateFormat = computed(() => {
    const isThisYear = new Date(this.articleDate()).getFullYear() === new Date().getFullYear();
    return isThisYear ? 'd MMMM' : 'd MMMM yyyy';
  });
  /**
   * The readers of the page. By default, only the team can read the report of an event, and everybody can read other
   * pages.
   */
  protected readonly visible = computed(() => {
    const data = this.draft.page()?.data;
    return data?.visible ?? (data?.eventFixtureId ? 'teamOnly' : 'public');
  });
  protected readonly tagName = tagName;
  protected readonly tags = computed(() => this.draft.page()?.data.tags ?? []);
  /** True if the page is only for members, but for no team in particular. */
  protected readonly isForAllMembers = computed(
    () => this.visible() === 'teamOnly' && !this.eventId() && !this.tags().some(({ tagDataId }) => tagDataId),
  );
  protected readonly showsTags = computed(
    () =>
      this.draft.isNews() || !!this.tags().length || Environment.websiteClubs.tags.includes(this.club().club),
  );

  private readonly eventId = computed(() => this.draft.page()?.data.eventFixtureId);
  private readonly event = resource({
    params: () => this.eventId(),
    loader: ({ params: id }) => this.events.getEventFixture(id),
  });
  private readonly isMatchReport = computed(() => {
    if (!this.eventId()) return false;
    const event = this.event.hasValue() ? this.event.value() : undefined;
    return event
      ? event.eventType === 'Fixture'
      : this.tags().some(({ tagTitle }) => tagTitle === 'Match Report');
  });
  /** The name of an event's report. Empty for other pages. */
  protected readonly modalTitle = computed(() =>
    this.eventId() ? this.language.text(this.isMatchReport() ? 'event.matchReport' : 'event.report') : '',
  );
  protected readonly articleDraft = computed(() => !!this.draft.page()?.data.isDraft);
  private wasPublic = false;
  /** The tags of a public page when it was opened. Lists of articles with these tags may have to be published again. */
  private originalPublicTags: PageTag[] = [];
  /** Whether anything was saved. Undefined while the editor is open. */
  private hasSavedChanges?: boolean;
  private escapePressedAt = -Infinity;

  /** The tags to choose from: the app's own, and the club's teams and sections. */
  private readonly availableTags = computed(() => {
    const labels = (this.labels() ?? []).filter(isLive);
    const teams = labels.filter(({ displayTeam }) => displayTeam);
    const sections = labels.filter((label) => !label.displayTeam && label.displayAddressBook);
    return [...fixedTags.map(fixedTag), ...[...teams, ...sections].map(teamTag)];
  });

  constructor() {
    super();
    effect(() => {
      if (this.draft.isLost()) {
        void this.close();
      }
    });
    fromEvent<KeyboardEvent>(window, 'keydown', { capture: true })
      .pipe(takeUntilDestroyed())
      .subscribe(({ key }) => {
        if (key === 'Escape') {
          this.escapePressedAt = performance.now();
        }
      });
  }

  async ngOnInit(): Promise<void> {
    const opened = await this.draft.open(this.webPage()).catch((error: unknown) => {
      console.warn('The page could not be opened', error);
      void this.toasts.presentToast('website.editor.unreadable');
      return false;
    });
    if (!opened) return this.close(false);
    const page = this.draft.page();
    this.wasPublic = page?.data.visible === 'public';
    if (page?.lastPublishedTimestamp && isPublicPage(page)) {
      this.originalPublicTags = page.data.tags ?? [];
    }
  }

  protected override async canLeave(): Promise<boolean> {
    // The Escape key only closes fields and dialogs, not the editor.
    if (performance.now() - this.escapePressedAt < 200) return false;
    if (this.draft.holder() || !this.draft.page()) return true;
    await this.saveClearLock.run(true);
    return this.hasSavedChanges !== undefined;
  }

  protected override resultOnDismiss(): boolean | undefined {
    return this.hasSavedChanges;
  }

  /** Whether the article appears in the app's news once it is live. */
  protected getAppearsInApp(): boolean {
    const { eventFixtureId, tags } = this.draft.page()?.data ?? {};
    if (eventFixtureId) return this.visible() !== 'teamOnly';
    return !!tags?.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');
  }

  /**
   * Switches between the editor and a preview. A public page is rendered as on the website. For other pages, the editor
   * only hides its tools.
   */
  protected readonly togglePreview = new Task(async () => {
    this.draft.writing.set('');
    const isShown = !this.isPreview();
    const isOnSite = isShown && this.visible() === 'public' && (await this.draft.keep());
    this.previewedUrl.set(isOnSite ? (this.draft.page()?.url ?? '') : '');
    this.isPreview.set(isShown);
  });

  /** Opens another page in the preview. Old links may contain its former address. */
  protected previewPage(address: string): void {
    this.previewedUrl.set(pageAt(this.pages() ?? [], address)?.url ?? address);
  }

  protected changePreviewShape(shape: unknown): void {
    this.previewShape.set(shape === 'phone' ? 'phone' : 'desktop');
  }

  /** Stops editing a block when the person taps outside, or edits the title or summary. */
  protected stopEditingBlock({ target }: Event): void {
    if (!(target instanceof Element) || target.closest('app-page-block')) return;
    if (target.matches('.sheet, .sheet-body, .sheet-body > div, [contenteditable]')) {
      this.draft.writing.set('');
    }
  }

  /** Stops editing on Escape, which would otherwise close the whole editor. */
  protected stopEditingField(event: Event): void {
    event.stopPropagation();
    this.draft.writing.set('');
    (document.activeElement as HTMLElement | null)?.blur();
  }

  protected async showTutorial(): Promise<void> {
    await this.tours.show(this.isMobile() ? 'DIY_PAGE_MOBILE' : 'DIY_PAGE');
  }

  protected dateChanged({ target }: Event): void {
    const time = this.dates.fromISO(`${(target as HTMLInputElement).value}T12:00`).toMillis();
    if (time && (target as HTMLInputElement).value !== this.dateFieldValue()) {
      this.draft.changeData({ createdTimestamp: time });
    }
  }

  /** Opens the calendar from anywhere in the field, and not only from the browser's small icon. */
  protected openCalendar({ target }: Event): void {
    (target as HTMLInputElement).showPicker?.();
  }

  protected changeVisibility({ target }: Event): void {
    const visible = (target as HTMLSelectElement).value === 'public' ? 'public' : 'teamOnly';
    this.draft.changeData({ visible });
  }

  protected onColorChange(colour: string, option: 'tabColour'): void {
    if (colour !== this.tabColour()) {
      this.draft.changeData({ [option]: colour });
    }
  }

  protected async addTags(): Promise<void> {
    const known = new Map(this.tags().map((tag) => [tagKey(tag), tag]));
    const choices = new Map(this.availableTags().map((tag) => [tagKey(tag), tag]));
    const listAllTags = [...choices].map(([key, tag]) => ({
      ...tag,
      type: tag.type.toLowerCase(),
      tagsChecked: known.has(key),
    }));
    const answer = await this.modals.open(pageTags, { listAllTags }, { cssClass: 'add-content' });
    if (!answer) return;

    const chosen = answer.filter(({ tagsChecked }) => tagsChecked).map(tagKey);
    // Keep tags of previous seasons, which aren't among the choices.
    const others = [...known.keys()].filter((key) => !choices.has(key));
    const tags = [...chosen, ...others].flatMap((key) => known.get(key) ?? choices.get(key) ?? []);
    this.draft.changeData({ tags });
  }

  protected addSubPage(): void {
    this.draft.addSubPage(
      this.language.text('website.editor.part', { number: this.draft.subPages().length + 1 }),
    );
    // On a phone, the new part may be outside the visible area.
    setTimeout(() => {
      const added = this.partListElement()?.nativeElement.querySelector('[aria-current]');
      added?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    });
  }

  protected async showPartOptions(part: SubPage, at: number): Promise<void> {
    const count = this.draft.subPages().length;
    const way = await this.sheets.ask(part.menuText, {
      earlier: at ? 'website.editor.earlier' : undefined,
      later: at < count - 1 ? 'website.editor.later' : undefined,
      remove: { text: 'website.editor.deletePart', role: 'destructive' },
    });
    if (way === 'earlier') {
      this.draft.moveSubPage(at, at - 1);
    }
    if (way === 'later') {
      this.draft.moveSubPage(at, at + 1);
    }
    if (way === 'remove') {
      await this.removePage(part);
    }
  }

  protected async removePage(subPage: SubPage): Promise<void> {
    const name = '\n';
    const sentence = this.language.text('website.editor.deletePartSure', { name });
    const [before = '', after = ''] = sentence.split(name);
    const isSure =
      !subPage.blocks.length ||
      (await this.alerts.confirm(
        'website.editor.deletePartHeader',
        markup`${before}<strong>${subPage.menuText}</strong>${after}`,
        'Delete',
      ));
    if (isSure) {
      this.draft.removeSubPage(subPage.id);
    }
  }

  /** Lets the person choose a new block, and inserts it at this position or at the end. */
  protected async addContent(event: Event, at = this.draft.blocks().length): Promise<void> {
    event.stopPropagation();
    this.insertionIndex.set(at);
    const inputs = { layout: this.draft.layout()?.layout ?? 'Information', hasBot: this.hasBot() };
    const answer = await this.modals
      .open(addContent, inputs, { openedBy: event })
      .finally(() => this.insertionIndex.set(-1));
    if (answer) {
      await this.handleContentType(answer.contentType, at);
    }
  }

  /** Adds an empty text at the end of the page. */
  protected addContentClick(): void {
    void this.handleContentType('TEXT');
  }

  protected async handleContentType(
    type: BlockType | 'TAGS',
    at = this.draft.blocks().length,
  ): Promise<void> {
    if (type === 'TAGS') return this.addTags();

    const data = isTyped(type) ? undefined : await this.dialogs.fill(type, undefined, this.draft.imageTags());
    if (!isTyped(type) && (!data || (Array.isArray(data) && !data.length))) return;

    const block = newBlock(type, data);
    this.draft.addBlock(block, at);
    this.draft.writing.set(block.id);
  }

  /** Lets the person take or choose a photo, and inserts it below the text. */
  protected async addPhoto(at: number): Promise<void> {
    const image = await this.images.setImage(undefined, 'article', this.draft.imageTags());
    if (image) {
      this.draft.addBlock(newBlock('IMAGES', [image]), at);
    }
  }

  protected async uploadHeaderImage(): Promise<void> {
    const isNews = this.draft.isNews();
    const before = this.images.imagesAt(this.draft.page()?.bannerImageUrl);
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: before,
        singleImage: true,
        heading: 'website.images.header',
        allowVideo: isNews,
        saveButton: 'Done',
        purpose: isNews ? 'articleHeader' : 'cover',
        tags: this.draft.imageTags(),
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (!chosen || chosen[0] === before[0]) return;

    const [image] = chosen;
    this.draft.changeLayout({ videoFileName: image?.tags[0] === 'video' ? image.fileName : '' });
    this.draft.change({ bannerImageUrl: image?.imgUrl ?? '' });
  }

  protected async editAuthor(): Promise<void> {
    const members = await this.everybody.loadAllMembers();
    const look = { cssClass: 'editContacts' };
    const chosen = await this.modals.open(selectContact, { members, title: 'Author' }, look);
    if (!chosen) return;

    const authorId = chosen === 'none' ? '' : chosen.userAccountId;
    if (authorId === this.draft.layout()?.authorId) return;

    this.draft.changeLayout({ authorId });
    this.draft.change({ authorId });
    this.draft.changeData({ authorId });
    if (chosen === 'none' || authorId === this.account.getCurrentUser().userAccountId) return;

    const name = fullName(chosen);
    const isMatch = this.event.hasValue() && !!this.event.value() && this.isMatchReport();
    const header = isMatch ? 'website.editor.assignMatch' : 'website.editor.assign';
    const message = this.language.text('website.editor.assignSure', { name });
    if (await this.alerts.confirm(header, message, 'Yes', 'No')) {
      await this.handOverToAuthor(chosen.userAccountId);
    }
  }

  /** Saves and unlocks the page, and sends its link to another member, who can continue to write. */
  private async handOverToAuthor(userAccountId: number): Promise<void> {
    const { title = '', url = '' } = this.draft.page() ?? {};
    if (!(await this.saveAndLeave())) return;
    const link = internalLink(`editreport:${url}`, this.language.text('website.editor.openEditor'));
    await this.chatOpener.findAndOpenStandardChat(
      userAccountId,
      true,
      `Re: <em>${escapeMarkup(title)}</em> ${link}...`,
    );
  }

  protected async messageMember(userAccountId: number): Promise<void> {
    await this.close(false);
    await this.chatOpener.findAndOpenStandardChat(userAccountId, true);
  }

  /**
   * Saves and unlocks the page, and publishes it if it is live. `isClosing` is true if the modal is already closing.
   */
  protected readonly saveClearLock = new Task(async (isClosing?: boolean) => {
    if (!this.draft.page()) return this.close(false);
    if ((await this.offlineCheck.checkNow()).offline) {
      const leaves =
        !this.draft.isUnsaved ||
        (await this.alerts.confirmDiscard('website.editor.notSaved', 'website.editor.offlineMore'));
      if (!leaves) return undefined;
      await this.draft.leaveHere();
      this.hasSavedChanges = this.draft.isChanged;
      return isClosing ? undefined : this.close(this.hasSavedChanges);
    }

    const name = this.modalTitle() || this.language.text('website.editor.article');
    const mayGoLive = this.draft.isNews() && this.articleDraft() && !this.isEmptyArticle();
    const beginsSite = mayGoLive && this.visible() === 'public' && (await this.publishing.beginsSite());
    const goesLive = mayGoLive && (await this.reports.asksToGoLive(name, beginsSite));
    // The person has cancelled the question and continues to edit.
    if (goesLive === undefined) return undefined;

    if (this.articleDraft() && this.isEmptyArticle()) {
      void this.toasts.presentToast('website.editor.noTextYet');
    }
    await this.saveAndLeave(goesLive, !isClosing);
    return undefined;
  });

  /** Makes a draft live, or turns a live report back into a draft. */
  protected async editLive(): Promise<void> {
    if (this.articleDraft()) return void this.saveClearLock.run();
    if (this.isReadOnly() || !(await this.reports.asksToRevert(this.modalTitle()))) return;
    if ((await this.offlineCheck.checkNow()).offline) return;

    const event = await this.loadEvent();
    if (event && !(await this.reports.setReport(event))) return;

    this.draft.changeData({ isDraft: true });
    const saved = await this.loader
      .withLoader(() => this.draft.store(), SAVE_TIMEOUT_MS)
      .catch(() => undefined);
    if (!saved) return void this.toasts.presentToast('website.notSaved');
    // Publish the lists of articles again, so that they no longer contain this one. The page itself isn't published.
    if (this.visible() === 'public' || this.wasPublic) {
      await this.publishing.publishRelative(this.withOriginalTags(saved), true, true);
      this.originalPublicTags = [];
    }
  }

  /** Saves the page and closes the editor. Returns false if the person decides to stay. */
  private async saveAndLeave(goesLive = false, closes = true): Promise<boolean> {
    const event = await this.loadEvent();
    const { url = '' } = this.draft.page() ?? {};
    // Add the report to the event first, because it can only be live if the event links to it.
    if (goesLive && event && !(await this.reports.setReport(event, url))) return false;

    if (goesLive) {
      this.draft.changeData({ isDraft: false });
    }
    const changed = this.draft.isChanged;
    const saved = await this.loader
      .withLoader(() => this.draft.finish(), SAVE_TIMEOUT_MS)
      .catch((error: unknown) => {
        console.warn('The page was not saved', error);
        return undefined;
      });
    if (goesLive && !saved) {
      this.draft.changeData({ isDraft: true });
      // Remove the report from the event before the next question, because the person may close the app without an
      // answer.
      if (event) {
        void this.reports.setReport(event, event.publishOptions?.reportUrl);
      }
    }
    if (saved === undefined) {
      const leaves = await this.alerts.confirmDiscard('website.editor.notSaved', 'website.editor.waits');
      if (!leaves) return false;
      await this.draft.leaveHere();
    }
    this.hasSavedChanges = changed && !!saved;
    if (closes) {
      await this.close(this.hasSavedChanges);
    }
    const isLiveReport = !!event && event.publishOptions?.reportUrl === url;
    if (saved && (goesLive || (isLiveReport && changed))) {
      void this.publish(saved, !goesLive);
    } else if (saved) {
      void this.updateFormerLists(saved);
    }
    return true;
  }

  /** Removes the article from published lists that it no longer belongs to. The article itself isn't published. */
  private async updateFormerLists(page: SitePage): Promise<void> {
    const known = new Set(page.data.tags?.map(tagKey));
    const isGone = !isPublicPage(page) || this.originalPublicTags.some((tag) => !known.has(tagKey(tag)));
    if (this.originalPublicTags.length && isGone) {
      await this.publishing.publishRelative(this.withOriginalTags(page), true, true);
    }
  }

  private withOriginalTags(page: SitePage): SitePage {
    return { ...page, data: { ...page.data, tags: [...(page.data.tags ?? []), ...this.originalPublicTags] } };
  }

  private async publish(page: SitePage, isQuiet: boolean): Promise<void> {
    const isPublic = this.visible() === 'public';
    if (!isPublic && !this.wasPublic) return;
    await this.publishing.publishRelative(this.withOriginalTags(page), !isPublic, isQuiet);
    // Publish the event's page last, so that it doesn't link to a missing report.
    const event = this.eventId();
    if (event) {
      await this.events.publishFixture(event);
    }
  }

  /** Loads the event of this report again, because it may have changed while the report was being written. */
  private async loadEvent() {
    const id = this.eventId();
    return (id && (await this.events.getEventFixture(id))) || undefined;
  }

  private contact(id: number) {
    this.loadedMembers();
    return this.addressBook.getContactSync(id);
  }

  private createSaveState(key: string, icon: string, isUnsafe = false, time = '') {
    return { text: this.language.text(`website.${key}`, { time }), icon, isUnsafe };
  }
}
