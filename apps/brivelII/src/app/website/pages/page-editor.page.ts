import { CdkDrag, CdkDropList } from '@angular/cdk/drag-drop';
import {
  Component,
  computed,
  effect,
  inject,
  input,
  type OnInit,
  resource,
  signal,
  ViewEncapsulation,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { FilmComponent } from '@app/shared/components/film.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { internalLink } from '@app/shared/data/app-links';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { contrastingTextColour, parseColour, readableTextColour } from '@common/colours';
import { Environment } from '@common/environment';
import { fullName, isLive } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { fromEvent } from 'rxjs';
import { ArticleFactsComponent } from '../components/article-facts.component';
import { BlockKindsComponent } from '../components/block-kinds.component';
import { PageBlockComponent } from '../components/page-block.component';
import { PagePartsComponent } from '../components/page-parts.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { WrittenDirective } from '../components/written.directive';
import { BlockDialogsService } from '../data/block-dialogs.service';
import { type BlockType, blockTypes, createBlock, isEditedInPlace } from '../data/blocks';
import { findPageByAddress } from '../data/page-address';
import { PageContent } from '../data/page-content';
import { PageDraft } from '../data/page-draft';
import { PagePublishing, tagKey } from '../data/page-publishing';
import { PublishService } from '../data/publish.service';
import { ReportStatusService } from '../data/report-status.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { SiteTourService } from '../data/site-tour.service';
import { parseVideoFileName } from '../data/site-video';
import { SiteWriter } from '../data/site-writer';
import { TablePlace } from '../data/table-place';
import { BUILT_IN_TAGS, tagNameOrKey } from '../data/tag-groups';
import { WebImagesService } from '../data/web-images.service';
import { createBuiltInTag, createTeamTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { addContent, pageTags, siteImageLibrary } from '../website.screens';

/** A long timeout, because the connection at a sports ground can be slow. */
const SAVE_TIMEOUT_MS = MINUTE_MS;

/**
 * For this time after the Escape key was pressed, the editor can't be closed, because the key only closes a field or
 * dialog.
 */
const ESCAPE_DURATION_MS = 200;
const NOT_INSERTING = -1;

/** The editor for pages, articles and reports. It looks like the published page. */
@Component({
  selector: 'app-diy-layout-one',
  imports: [
    ionic,
    ArticleFactsComponent,
    BlockKindsComponent,
    CdkDrag,
    CdkDropList,
    ColorPickerComponent,
    DateTimePipe,
    FilmComponent,
    FormsModule,
    PageBlockComponent,
    PagePartsComponent,
    SitePreviewComponent,
    TranslatePipe,
    UserImageComponent,
    WrittenDirective,
  ],
  templateUrl: './page-editor.page.html',
  styleUrl: './page-editor.page.css',
  // The styles also apply to the components inside.
  encapsulation: ViewEncapsulation.None,
  providers: [PageContent, PageDraft, PagePublishing, TablePlace],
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
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly dialogs = inject(BlockDialogsService);
  private readonly events = inject(EventFixtureService);
  private readonly images = inject(WebImagesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly pagePublishing = inject(PagePublishing);
  private readonly publishing = inject(PublishService);
  private readonly reports = inject(ReportStatusService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);
  private readonly tours = inject(SiteTourService);
  protected readonly draft = inject(PageDraft);
  protected readonly content = inject(PageContent);

  readonly webPage = input.required<SitePage>();

  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly colours = computed(() => {
    const colours = this.club().sitesData?.siteColours;
    if (!colours) return undefined;
    const areAllValid = Object.values(colours).every((colour) => parseColour(colour));
    return areAllValid ? colours : undefined;
  });
  protected readonly textOnFirst = computed(() =>
    readableTextColour(this.colours()?.primaryContrast, this.colours()?.primary),
  );
  protected readonly canEditWebsite = inject(SiteWriter).canEditSite(this.clubs.getCurrentClub());

  protected readonly isPreview = signal(false);
  /** If the preview renders the page as on the website, the address of this page. Otherwise, it is empty. */
  protected readonly previewedUrl = signal('');
  protected readonly previewShape = signal<'desktop' | 'phone'>('desktop');
  protected readonly isReadOnly = computed(() => this.isPreview() || !!this.draft.otherEditor());
  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly insertionIndex = signal(NOT_INSERTING);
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
    const colour = String(this.content.page()?.data['tabColour'] ?? '');
    return parseColour(colour) ? colour : undefined;
  });
  protected readonly titleTextColour = computed(() => {
    const backgroundColour = this.tabColour();
    return backgroundColour ? contrastingTextColour(backgroundColour) : undefined;
  });
  /** The background of the title, unless the page has its own colour. */
  protected readonly defaultTitleColour = computed(
    () => this.colours()?.primary ?? this.club().branding.bgColor ?? null,
  );
  protected readonly saveState = computed(() => {
    if (this.draft.otherEditor()) return this.createSaveState('lock.locked', 'lock-closed-outline');

    const state = this.draft.saveState();
    if (!state) return { text: '', icon: '', isUnsafe: false };
    if (state === 'saving') return this.createSaveState('editor.saving', 'ellipsis-horizontal');
    if (state === 'offline') return this.createErrorState('editor.offline');
    if (state === 'refused') return this.createErrorState('editor.unsaved');

    const timeOfLastSave = this.dates.toFormat(state, 'HH:mm');
    return this.createSaveState('editor.savedAt', 'checkmark', timeOfLastSave);
  });

  protected readonly hasPartList = computed(() => !this.isReadOnly() || this.namedParts().length > 0);
  /** The parts for the page's menu. If there is only one part, and it has no name, the page needs no menu. */
  protected readonly namedParts = computed(() => {
    const parts = this.content.subPages();
    const hasNamedParts = parts.length > 1 || !!parts[0]?.menuText;
    return hasNamedParts ? parts : [];
  });
  /** True if nothing has been written yet. */
  protected readonly isNew = computed(() => {
    const [firstBlock, ...otherBlocks] = this.content.blocks();
    const isFirstBlockEmpty = firstBlock?.type === 'TEXT' && !firstBlock.blockData;
    return isFirstBlockEmpty && !otherBlocks.length;
  });
  /** True if an article has no content for readers. */
  private readonly isEmptyArticle = computed(() => {
    const hasText = !this.isNew() && this.content.blocks().length > 0;
    return this.content.isNews() && !hasText && !this.headerVideo();
  });
  /** The address of a picture that couldn't be loaded, for example from another website. */
  protected readonly brokenImageUrl = signal('');
  protected readonly headerImage = computed(() => {
    const imageUrl = this.content.page()?.bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    const safeUrl = imageUrl ? toSafeImageUrl(imageUrl) : '';
    const isBroken = safeUrl === this.brokenImageUrl();
    return isBroken ? '' : safeUrl;
  });
  protected readonly headerVideo = computed(() => {
    const fileName = this.content.layout()?.videoFileName;
    return fileName ? parseVideoFileName(fileName) : undefined;
  });
  protected readonly articleDate = computed(() => this.content.page()?.data.createdTimestamp ?? Date.now());
  /**
   * The readers of the page. By default, only the team can read the report of an event, and everybody can read other
   * pages.
   */
  protected readonly visible = computed(() => {
    const { visible, eventFixtureId } = this.content.page()?.data ?? {};
    const defaultVisibility = eventFixtureId ? 'teamOnly' : 'public';
    return visible ?? defaultVisibility;
  });
  protected readonly tagName = tagNameOrKey;
  protected readonly tags = computed(() => this.content.page()?.data.tags ?? []);
  /** True if the page is only for members, but for no team in particular. */
  protected readonly isForAllMembers = computed(() => {
    const hasTeamTag = this.tags().some(({ tagDataId }) => tagDataId);
    return this.visible() === 'teamOnly' && !this.eventId() && !hasTeamTag;
  });
  protected readonly showsTags = computed(() => {
    const canClubUseTags = Environment.websiteClubs.tags.includes(this.club().club);
    return this.content.isNews() || this.tags().length > 0 || canClubUseTags;
  });

  private readonly eventId = computed(() => this.content.page()?.data.eventFixtureId);
  private readonly event = resource({
    params: () => this.eventId(),
    loader: ({ params: id }) => this.events.getEventFixture(id),
  });
  private readonly isMatchReport = computed(() => {
    if (!this.eventId()) return false;
    const event = this.event.hasValue() ? this.event.value() : undefined;
    if (event) return event.eventType === 'Fixture';
    return this.tags().some(({ tagTitle }) => tagTitle === 'Match Report');
  });
  /** The name of an event's report. Empty for other pages. */
  protected readonly modalTitle = computed(() => {
    if (!this.eventId()) return '';
    return this.language.text(this.isMatchReport() ? 'event.matchReport' : 'event.report');
  });
  /** What the editor calls a news article, for example "Match report" or "Article". */
  protected readonly articleType = computed(
    () => this.modalTitle() || this.language.text('website.editor.article'),
  );
  protected readonly articleDraft = computed(() => !!this.content.page()?.data.isDraft);
  /** Whether anything was saved. Undefined while the editor is open. */
  private hasSavedChanges?: boolean;
  private escapePressedAt = -Infinity;

  /** The tags to choose from: the standard ones, and those of the club's teams and sections. */
  private readonly availableTags = computed(() => {
    const labels = (this.labels() ?? []).filter(isLive);
    const teams = labels.filter(({ displayTeam }) => displayTeam);
    const sections = labels.filter((label) => !label.displayTeam && label.displayAddressBook);
    const clubTags = [...teams, ...sections].map(createTeamTag);
    return [...BUILT_IN_TAGS.map(createBuiltInTag), ...clubTags];
  });

  constructor() {
    super();
    effect(() => {
      if (this.draft.isTakenOver()) {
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
    const isOpened = await this.openPage();
    if (!isOpened) {
      await this.close(false);
      return;
    }

    this.pagePublishing.rememberOriginal(this.content.page());
  }

  private async openPage(): Promise<boolean> {
    try {
      return await this.draft.open(this.webPage());
    } catch (error) {
      console.warn('The page could not be opened', error);
      void this.toasts.presentToast('website.editor.unreadable');
      return false;
    }
  }

  protected override async canLeave(): Promise<boolean> {
    const msSinceEscape = performance.now() - this.escapePressedAt;
    // The Escape key only closes fields and dialogs, not the editor.
    if (msSinceEscape < ESCAPE_DURATION_MS) return false;
    const isEditing = !!this.content.page() && !this.draft.otherEditor();
    if (!isEditing) return true;

    await this.saveClearLock.run({ isClosing: true });
    const hasLeftPage = this.hasSavedChanges !== undefined;
    return hasLeftPage;
  }

  protected override resultOnDismiss(): boolean | undefined {
    return this.hasSavedChanges;
  }

  /** Whether the article appears in the app's news once it is live. */
  protected getAppearsInApp(): boolean {
    const { eventFixtureId, tags = [] } = this.content.page()?.data ?? {};
    const isEventReport = !!eventFixtureId;
    if (isEventReport) return this.visible() !== 'teamOnly';
    return tags.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');
  }

  /**
   * Switches between the editor and a preview. A public page is rendered as on the website. For other pages, the editor
   * only hides its tools.
   */
  protected readonly togglePreview = new Task(async () => {
    this.content.editedBlockId.set('');
    const showsPreview = !this.isPreview();
    let previewedUrl = '';
    if (showsPreview && this.visible() === 'public') {
      const isSaved = await this.draft.savePendingChanges();
      previewedUrl = isSaved ? (this.content.page()?.url ?? '') : '';
    }
    this.previewedUrl.set(previewedUrl);
    this.isPreview.set(showsPreview);
  });

  /** Opens another page in the preview. Old links may contain its former address. */
  protected previewPage(url: string): void {
    const page = findPageByAddress(this.pages() ?? [], url);
    this.previewedUrl.set(page?.url ?? url);
  }

  protected changePreviewShape(shape: unknown): void {
    this.previewShape.set(shape === 'phone' ? 'phone' : 'desktop');
  }

  /** Stops editing a block when the person taps outside, or edits the title or summary. */
  protected stopEditingBlock({ target }: Event): void {
    if (!(target instanceof Element)) return;

    const isInBlock = !!target.closest('app-page-block');
    const isBackgroundOrOtherField = target.matches(
      '.sheet, .sheet-body, .sheet-body > div, [contenteditable]',
    );
    if (!isInBlock && isBackgroundOrOtherField) {
      this.content.editedBlockId.set('');
    }
  }

  /** Stops editing on Escape, which would otherwise close the whole editor. */
  protected stopEditingField(event: Event): void {
    event.stopPropagation();
    this.content.editedBlockId.set('');
    const focusedElement = document.activeElement as HTMLElement | null;
    focusedElement?.blur();
  }

  protected async showTutorial(): Promise<void> {
    await this.tours.showTutorial(this.isMobile() ? 'DIY_PAGE_MOBILE' : 'DIY_PAGE');
  }

  protected onColorChange(colour: string, option: 'tabColour'): void {
    if (colour !== this.tabColour()) {
      this.content.changeData({ [option]: colour });
    }
  }

  protected async addTags(): Promise<void> {
    const currentTags = new Map(this.tags().map((tag) => [tagKey(tag), tag]));
    const availableTags = new Map(this.availableTags().map((tag) => [tagKey(tag), tag]));
    const listAllTags = [...availableTags].map(([key, tag]) => ({
      ...tag,
      type: tag.type.toLowerCase(),
      tagsChecked: currentTags.has(key),
    }));
    const answer = await this.modals.open(pageTags, { listAllTags }, { cssClass: 'add-content' });
    if (!answer) return;

    const selectedKeys = answer.filter(({ tagsChecked }) => tagsChecked).map(tagKey);
    // Keep tags of previous seasons, which can't be selected any more.
    const formerKeys = [...currentTags.keys()].filter((key) => !availableTags.has(key));
    const tags = [...selectedKeys, ...formerKeys].flatMap(
      (key) => currentTags.get(key) ?? availableTags.get(key) ?? [],
    );
    this.content.changeData({ tags });
  }

  /** Lets the person choose a new block, and inserts it at this position or at the end. */
  protected async addContent(event: Event, index = this.content.blocks().length): Promise<void> {
    event.stopPropagation();
    this.insertionIndex.set(index);
    const inputs = { layout: this.content.layout()?.layout ?? 'Information', hasBot: this.hasBot() };
    const answer = await this.modals
      .open(addContent, inputs, { openedBy: event })
      .finally(() => this.insertionIndex.set(NOT_INSERTING));
    if (answer) {
      await this.handleContentType(answer.contentType, index);
    }
  }

  /** Adds an empty text at the end of the page. */
  protected addContentClick(): void {
    void this.handleContentType('TEXT');
  }

  /** Inserts a new block. If its content isn't typed on the page, a dialog asks for it first. */
  protected async handleContentType(
    type: BlockType | 'TAGS',
    index = this.content.blocks().length,
  ): Promise<void> {
    if (type === 'TAGS') {
      await this.addTags();
      return;
    }

    let blockData: unknown;
    if (!isEditedInPlace(type)) {
      blockData = await this.dialogs.editBlockData(type, undefined, this.content.imageTags());
      const isEmpty = !blockData || (Array.isArray(blockData) && !blockData.length);
      if (isEmpty) return;
    }
    const block = createBlock(type, blockData);
    this.content.addBlock(block, index);
    this.content.editedBlockId.set(block.id);
  }

  /** Lets the person take or choose a photo, and inserts it below the text and the photos that follow the text. */
  protected async addPhoto(index: number): Promise<void> {
    const image = await this.images.setImage(undefined, 'article', this.content.imageTags());
    if (!image) return;

    const blocks = this.content.blocks();
    let position = index;
    while (blocks[position]?.type === 'IMAGES') {
      position++;
    }
    this.content.addBlock(createBlock('IMAGES', [image]), position);
  }

  protected async uploadHeaderImage(): Promise<void> {
    const isNews = this.content.isNews();
    const currentImages = this.images.findImageAsList(this.content.page()?.bannerImageUrl);
    const inputs = {
      imageBlockData: currentImages,
      singleImage: true,
      heading: 'website.images.header',
      allowVideo: isNews,
      saveButton: 'Done',
      purpose: isNews ? 'articleHeader' : 'cover',
      tags: this.content.imageTags(),
    };
    const modalStyle = { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    const selectedImages = await this.modals.open(siteImageLibrary, inputs, modalStyle);
    if (!selectedImages || selectedImages[0] === currentImages[0]) return;

    const [image] = selectedImages;
    const isVideo = image?.tags[0] === 'video';
    this.content.changeLayout({ videoFileName: isVideo ? image.fileName : '' });
    this.content.changePage({ bannerImageUrl: image?.imgUrl ?? '' });
  }

  /** Asks whether to send the page to the new author, who then continues to write. */
  protected async offerHandOver(author: Contact): Promise<void> {
    const isEventLoaded = this.event.hasValue() && !!this.event.value();
    const isMatchReport = isEventLoaded && this.isMatchReport();
    const header = isMatchReport ? 'website.editor.assignMatch' : 'website.editor.assign';
    const question = this.language.text('website.editor.assignSure', { name: fullName(author) });
    const isSure = await this.alerts.confirm(header, question, 'Yes', 'No');
    if (isSure) {
      await this.handOverToAuthor(author.userAccountId);
    }
  }

  /** Saves and unlocks the page, and sends its link to another member, who can continue to write. */
  private async handOverToAuthor(authorId: number): Promise<void> {
    const { title = '', url = '' } = this.content.page() ?? {};
    const hasLeft = await this.saveAndLeave();
    if (!hasLeft) return;

    const link = internalLink(`editreport:${url}`, this.language.text('website.editor.openEditor'));
    const message = `Re: <em>${escapeMarkup(title)}</em> ${link}...`;
    await this.chatOpener.closeModalsAndOpenChat(authorId, message);
  }

  protected async messageMember(userAccountId: number): Promise<void> {
    await this.close(false);
    await this.chatOpener.closeModalsAndOpenChat(userAccountId);
  }

  /**
   * Saves and unlocks the page, and publishes it if it is live. `isClosing` is true if the modal is already closing.
   */
  protected readonly saveClearLock = new Task(async ({ isClosing = false }: { isClosing?: boolean } = {}) => {
    if (!this.content.page()) {
      await this.close(false);
      return;
    }

    const { offline } = await this.offlineCheck.checkNow();
    if (offline) {
      await this.leaveOffline(isClosing);
      return;
    }

    const canGoLive = this.content.isNews() && this.articleDraft() && !this.isEmptyArticle();
    let goesLive: boolean | undefined = false;
    if (canGoLive) {
      goesLive = await this.askToGoLive();
    }
    // The person has cancelled the question and continues to edit.
    if (goesLive === undefined) return;

    if (this.articleDraft() && this.isEmptyArticle()) {
      void this.toasts.presentToast('website.editor.noTextYet');
    }
    await this.saveAndLeave({ goesLive, closesModal: !isClosing });
  });

  /** Closes the editor without a connection. Unsaved changes stay on the device until the page is opened again. */
  private async leaveOffline(isClosing: boolean): Promise<void> {
    const canLeave =
      !this.draft.hasUnsavedChanges ||
      (await this.alerts.confirmDiscard('website.editor.notSaved', 'website.editor.offlineMore'));
    if (!canLeave) return;

    await this.draft.closeWithoutSaving();
    this.hasSavedChanges = this.draft.isChanged;
    if (!isClosing) {
      await this.close(this.hasSavedChanges);
    }
  }

  /** Asks whether to publish the article. Returns undefined if the person cancels. */
  private async askToGoLive(): Promise<boolean | undefined> {
    const isPublic = this.visible() === 'public';
    const isFirstPublication = isPublic && (await this.publishing.willPublishSiteFirstTime());
    return this.reports.confirmPublishing(this.articleType(), this.articleDate(), isFirstPublication);
  }

  /** Makes a draft live, or turns a live article back into a draft. */
  protected async editLive(): Promise<void> {
    if (this.articleDraft()) {
      void this.saveClearLock.run();
      return;
    }
    if (this.isReadOnly()) return;

    const isSure = await this.reports.confirmRevertToDraft(this.articleType());
    if (!isSure) return;
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return;
    await this.revertToDraft();
  }

  private async revertToDraft(): Promise<void> {
    const event = await this.loadEvent();
    if (event) {
      const isReportRemoved = await this.reports.saveReportUrl(event);
      if (!isReportRemoved) return;
    }

    this.content.changeData({ isDraft: true });
    const savedPage = await this.loader
      .withLoader(() => this.draft.save(), SAVE_TIMEOUT_MS)
      .catch(() => undefined);
    if (!savedPage) {
      void this.toasts.presentToast('website.notSaved');
      return;
    }

    await this.pagePublishing.removeDraftFromLists(savedPage, this.visible() === 'public');
  }

  /** Saves the page and closes the editor. Returns false if the person decides to stay. */
  private async saveAndLeave({ goesLive = false, closesModal = true } = {}): Promise<boolean> {
    const event = await this.loadEvent();
    const { url = '' } = this.content.page() ?? {};
    // Add the report to the event first, because it can only be live if the event links to it.
    if (goesLive && event) {
      const isReportAdded = await this.reports.saveReportUrl(event, url);
      if (!isReportAdded) return false;
    }

    if (goesLive) {
      this.content.changeData({ isDraft: false });
    }
    const hasChanges = this.draft.isChanged;
    const savedPage = await this.saveAndUnlock();
    if (goesLive && !savedPage) {
      this.undoGoingLive(event);
    }
    if (savedPage === undefined) {
      const canLeave = await this.alerts.confirmDiscard('website.editor.notSaved', 'website.editor.waits');
      if (!canLeave) return false;
      await this.draft.closeWithoutSaving();
    }

    this.hasSavedChanges = hasChanges && !!savedPage;
    if (closesModal) {
      await this.close(this.hasSavedChanges);
    }
    const hasLiveChanges = hasChanges && !!savedPage && this.isLiveArticle(savedPage, event);
    if (savedPage && (goesLive || hasLiveChanges)) {
      void this.publish(savedPage, { isQuiet: !goesLive });
    } else if (savedPage) {
      void this.pagePublishing.updateFormerLists(savedPage);
      if (hasChanges && savedPage.lastPublishedTimestamp && isPublicPage(savedPage)) {
        this.offerToPublish(savedPage);
      }
    }
    return true;
  }

  /**
   * Whether visitors may already be reading the article. Its changes have to go online at once, as they do in the app.
   * Otherwise, a photo that a webmaster has removed would still be on the website.
   */
  private isLiveArticle(page: SitePage, event: EventFixture | undefined): boolean {
    if (event) return event.publishOptions?.reportUrl === page.url;
    return this.content.isNews() && !!page.lastPublishedTimestamp && isPublicPage(page);
  }

  /** Says that the changes of a live page aren't online yet, which matters most if a photo has to disappear. */
  private offerToPublish(page: SitePage): void {
    void this.toasts.presentToast('website.editor.oldVersionOnline', undefined, {
      text: 'website.article.publish',
      action: () => this.publish(page, { isQuiet: false }),
    });
  }

  private publish(page: SitePage, { isQuiet }: { isQuiet: boolean }): Promise<void> {
    return this.pagePublishing.publish(page, { isPublic: this.visible() === 'public', isQuiet });
  }

  /** Returns the saved page, false if somebody else has taken over the page, or undefined if saving fails. */
  private async saveAndUnlock(): Promise<SitePage | false | undefined> {
    try {
      return await this.loader.withLoader(() => this.draft.finish(), SAVE_TIMEOUT_MS);
    } catch (error) {
      console.warn('The page was not saved', error);
      return undefined;
    }
  }

  /** Turns the article back into a draft, because it couldn't be saved. */
  private undoGoingLive(event: EventFixture | undefined): void {
    this.content.changeData({ isDraft: true });
    // Restore the event's previous link to a report. Do this immediately, because the person may close the app next.
    if (event) {
      const previousReportUrl = event.publishOptions?.reportUrl;
      void this.reports.saveReportUrl(event, previousReportUrl);
    }
  }

  /** Loads the event of this report again, because it may have changed while the report was being written. */
  private async loadEvent(): Promise<EventFixture | undefined> {
    const eventId = this.eventId();
    if (!eventId) return undefined;
    const event = await this.events.getEventFixture(eventId);
    return event || undefined;
  }

  private createSaveState(textKey: string, icon: string, time = '') {
    return { text: this.language.text(`website.${textKey}`, { time }), icon, isUnsafe: false };
  }

  private createErrorState(textKey: string) {
    return { ...this.createSaveState(textKey, 'cloud-offline-outline'), isUnsafe: true };
  }
}
