/*
 * Edits one home page through two independent save paths and derives the form's summaries and the
 * preview's inputs from the same signals. Changes to the page replace the object in `editedPage`
 * and schedule `pageSaver`. Changes to the website's settings collect in `settingsChanges`, go to
 * the shared draft as well, and schedule `settingsSaver`. Both paths report to `recordSaveResult`,
 * which drives the status text and the modal's result. `ngOnInit` must fill `editedPage` first,
 * because edits of the page have no effect before that. Leaving runs `saveBeforeClosing`, and
 * `ngOnDestroy` sends what is still pending if the editor goes away without it.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import {
  afterNextRender,
  Component,
  computed,
  inject,
  Injector,
  input,
  type OnDestroy,
  type OnInit,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { firstDefinedValue, type Loadable } from '@common/loadable';
import { mergeChanges } from '@common/merge-changes';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { ReelLayout, SitePage, SiteSettings } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { HomePartComponent } from '../components/home-part.component';
import { ReelLayoutsComponent } from '../components/reel-layouts.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { DelayedSave } from '../data/delayed-save';
import { siteContacts } from '../data/email-lists';
import {
  allHomeSections,
  currentSections,
  currentTeamsOfSection,
  type HomePageData,
  initialHomePageData,
  savedPageData,
  shownVenueIds,
  venueLabel,
} from '../data/home-page';
import { isValidTarget, type LinkTarget } from '../data/link-target';
import { PasteCleanService } from '../data/paste-clean.service';
import { SiteDraftService } from '../data/site-draft.service';
import { isWebAddress } from '../data/site-links';
import { SiteSettingsService } from '../data/site-settings.service';
import { SponsorsService } from '../data/sponsors.service';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
import { withItemMoved } from '../data/with-item-moved';
import { homeSections } from '../website.screens';

/** A short delay before saving, so that the preview is updated quickly. */
const SAVE_DELAY_MS = 1200;

/** The elements of the website that belong to each part of the form. The preview highlights those of the open part. */
const previewSelectors: Record<string, string> = {
  title: '',
  reel: 'site-part[path$="promoFeed.ejs"] > *',
  matches: '.section:has(site-part[path$="homeUpcoming.ejs"])',
  news: 'site-part[path$="latestHomeNews.ejs"] > *',
  information: '.info-text',
  contact: 'div:has(> app-site-message-form), .contact-form',
  findUs: '.venue',
  feed: 'div > app-site-feed > .feed',
  sponsors: 'site-part[path$="headlineSponsors.ejs"] > *',
};

/** Edits the home page of the website, with a preview beside the settings. Changes are saved automatically. */
@Component({
  selector: 'app-website-home-editor',
  imports: [
    ionic,
    AdvanceSelectOptionComponent,
    CdkDrag,
    CdkDropList,
    DragGripComponent,
    HomePartComponent,
    LoadingStateComponent,
    ReelLayoutsComponent,
    RichTextComponent,
    SitePreviewComponent,
    TranslatePipe,
  ],
  templateUrl: './website-home-editor.page.html',
  styleUrls: ['./beside-site.css', './website-home-editor.page.css'],
})
export class WebsiteHomeEditorPage extends ModalScreen<boolean> implements OnInit, OnDestroy {
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly draft = inject(SiteDraftService);
  private readonly events = inject(EventFixtureService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly injector = inject(Injector);
  private readonly labelService = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  protected readonly pasting = inject(PasteCleanService);
  private readonly settings = inject(SiteSettingsService);
  private readonly webPages = inject(WebPagesService);

  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();

  private readonly infoField = viewChild(RichTextComponent);
  /**
   * `requireSync` makes the signal throw if the observable has no value on subscription, so
   * readers never have to handle undefined.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  /**
   * Undefined until the first labels arrive, which is why the readers below fall back to an empty
   * list.
   */
  private readonly contactLabels = toSignal(this.labelService.currentContactLabels);
  private readonly storedSettings = toSignal(this.settings.getViewSiteSettings());
  private readonly sponsorGroups = toSignal(inject(SponsorsService).getViewAllSponsors());
  /**
   * Tells "not loaded" from "none": without a headline list the general line is shown, while an
   * empty list joins to an empty string and gives the text for no sponsors.
   */
  protected readonly sponsorNames = computed(() => {
    const { headline: headlineSponsors } = this.sponsorGroups() ?? {};
    if (!headlineSponsors) return this.language.text('website.home.sponsorsLine');
    const names = headlineSponsors.map(({ sponsorName }) => sponsorName).join(', ');
    return names || this.language.text('website.home.noSponsors');
  });

  /** The page with the person's changes. Undefined until all necessary data is loaded. */
  protected readonly editedPage = signal<SitePage | undefined>(undefined);
  /**
   * Falls back to an empty object, so that the computed values below can be read before the page
   * is loaded.
   */
  protected readonly homeData = computed((): HomePageData => this.editedPage()?.data ?? {});
  /** The latest known version on the server, which is needed to merge other people's changes. */
  private latestSavedPage?: SitePage;
  /**
   * The result of the modal. It stays true after the first successful save, even if a later save
   * fails, because the server's version has changed by then.
   */
  private hasSavedChanges = false;
  /** True once everything is saved, or the person has discarded the rest. Nothing may be saved after that. */
  private isFinished = false;

  private readonly pageSaver: DelayedSave = new DelayedSave(() => this.savePage(), SAVE_DELAY_MS);
  /**
   * Passes no delay, so the default of `DelayedSave` applies here and not `SAVE_DELAY_MS`.
   */
  private readonly settingsSaver: DelayedSave = new DelayedSave(() => this.saveSettings());
  protected readonly hasChanges = this.pageSaver.isPending;
  protected readonly hasSSChange = this.settingsSaver.isPending;
  /**
   * Zero means that nothing has been saved since the editor opened; the status is then blank
   * unless a save is pending or has failed.
   */
  private readonly savedAt = signal(0);
  private readonly hasSaveFailed = signal(false);
  /**
   * The order matters. A failure is checked first, because changes can still be pending after a
   * failed save and the status would otherwise claim that saving is in progress.
   */
  protected readonly saveState = computed(() => {
    if (this.hasSaveFailed()) {
      return { icon: 'cloud-offline-outline', text: this.language.text('website.editor.unsaved') };
    }
    if (this.hasUnsavedChanges()) {
      return { icon: 'ellipsis-horizontal', text: this.language.text('website.editor.saving') };
    }
    if (!this.savedAt()) return { icon: '', text: '' };

    const time = this.dates.toFormat(this.savedAt(), 'HH:mm');
    return { icon: 'checkmark', text: this.language.text('website.editor.savedAt', { time }) };
  });

  protected readonly openPart = signal<string | undefined>(undefined);
  /**
   * With no part open, the key is `title`, whose selector is empty, so nothing is highlighted. A
   * part without an entry in the table gives an empty selector, too.
   */
  protected readonly highlightedSelector = computed(() => previewSelectors[this.openPart() ?? 'title'] ?? '');
  protected readonly isPreview = signal(false);
  /**
   * Changes after each successful save and whenever the draft's version changes. The space keeps
   * the two values apart: 1 and 23 give "1 23", while 12 and 3 give "12 3".
   */
  protected readonly previewVersion = computed(() => `${this.savedAt()} ${this.draft.version()}`);

  protected readonly titlePreview = computed(() => this.menu.pageTitle(this.editedPage()?.title ?? ''));
  /** The text with which the editor starts each time it opens. */
  protected readonly initialInfoText = computed(() => {
    // Read only to make this value depend on the open part. The text itself is read untracked,
    // since otherwise every change stored by `infoChanged` would produce a new starting text while
    // the person is typing.
    this.openPart();
    return untracked(() => this.homeData().infoText ?? '');
  });
  /**
   * Reduces the HTML to one line of plain text. For example, `<p>A</p><p>B</p>` becomes "A B"
   * instead of "AB". Markup without words, such as `<p><br></p>`, is trimmed to an empty string
   * and gives the text for no information.
   */
  protected readonly infoSummary = computed(() => {
    const html = this.homeData().infoText ?? '';
    // Separate the paragraphs with spaces, because `textContent` would join their words.
    const htmlWithSpaces = html.replace(/<(?=p|br|li|div|h\d|span|b>)/g, ' <');
    const { body } = new DOMParser().parseFromString(htmlWithSpaces, 'text/html');
    return body.textContent.trim() || this.language.text('website.home.noText');
  });
  /** Home pages with live games have no contact form. */
  protected readonly hasLiveGames = computed(() => !!this.club().sitesData?.setup?.liveGamesLayout);
  protected readonly hasContacts = computed(() => siteContacts(this.club()).length > 0);

  /**
   * Only a missing list falls back to the default sections. A stored empty list stays empty, so a
   * person can choose to show no section.
   */
  private readonly selectedSections = computed(
    () => this.homeData().fixturesResults?.sections ?? allHomeSections(this.contactLabels() ?? []),
  );
  /** The sections that are shown, in their order. If a section was deleted, it has no label. */
  protected readonly allSections = computed(() => {
    const labels = this.contactLabels() ?? [];
    const sections = currentSections(labels);
    // Keeps one entry per selected section, even if its label is gone, so that an index in this
    // list is also valid in `selectedSections`. `doReorder` depends on that. Team ids without a
    // current team are left out of the names.
    return this.selectedSections().map((section) => {
      const { sectionContactLabelId: sectionId, teamContactLabelIds: teamIds } = section;
      const label = sections.find(({ contactLabelId }) => contactLabelId === sectionId);
      const teams = currentTeamsOfSection(labels, sectionId).filter((team) =>
        teamIds.includes(team.contactLabelId),
      );
      const teamNames = teams.map(({ name }) => name).join(', ');
      return { section, label, teams: teamNames };
    });
  });
  protected readonly sectionNames = computed(() => {
    // A section without a label contributes an empty array, which `flatMap` removes, so deleted
    // sections leave no stray commas.
    const names = this.allSections().flatMap(({ label }) => label?.name ?? []);
    return names.join(', ') || this.language.text('website.home.noSections');
  });

  /**
   * Holds what the person has entered for the calendar, even while it is incomplete. The page's
   * own data only receives valid targets, through `setCalendar`.
   */
  protected readonly joinData = signal<LinkTarget>(toLinkTarget(''));
  protected readonly newsData = signal<LinkTarget>(toLinkTarget(''));
  /** The page for news: the one selected here, or else the one in the website's settings. */
  protected readonly newsTarget = computed(() => {
    const selectedTarget = this.newsData();
    // An external destination counts as selected even while its address is empty. Otherwise the
    // field would jump back to the page from the settings as soon as the person chose another
    // website.
    const isSelected = !!selectedTarget.page || selectedTarget.externalDestination;
    return isSelected ? selectedTarget : toLinkTarget(this.storedSettings()?.mainNewsPage);
  });

  protected readonly venues = signal<Loadable<EventVenue[]>>(undefined);
  /**
   * Any falsy state of `venues` becomes an empty list, so lookups also work while the venues are
   * loading.
   */
  private readonly allVenues = computed(() => this.venues() || []);
  protected readonly selectedVenueIds = computed(() => shownVenueIds(this.homeData(), this.allVenues()));
  /** The selected venues, and an empty field to add another one. */
  protected readonly venueFields = computed(() => {
    // An id without a matching venue gives an empty label instead of being dropped, because the
    // field's index must equal the index in `selectedVenueIds` when a venue is replaced or
    // removed.
    const fields = this.selectedVenueIds().map((selectedId) => {
      const venue = this.allVenues().find(({ addressId }) => addressId === selectedId);
      return venue ? venueLabel(venue) : '';
    });
    // Two known venues A and B give the fields A, B and an empty one. Without a selection,
    // `at(-1)` is undefined and a single empty field is added. If the last label is already empty,
    // no second empty field follows.
    const hasEmptyField = fields.at(-1) === '';
    return hasEmptyField ? fields : [...fields, ''];
  });
  protected readonly venueNames = computed(() => {
    // Shows nothing while loading, so that the text for no venue doesn't appear too early.
    if (!this.venues()) return '';
    const selectedIds = this.selectedVenueIds();
    // Filters the full list, so the names follow its order and not the order of the selection.
    const selectedVenues = this.allVenues().filter(({ addressId }) => selectedIds.includes(addressId));
    const names = selectedVenues.map(({ venueName }) => venueName).join(', ');
    return names || this.language.text('website.home.noVenue');
  });
  /** The number of the venue field whose list is open, and the text that the person has typed there. */
  protected readonly venueSearch = signal<{ fieldIndex: number; text?: string } | undefined>(undefined);
  /**
   * An opened list without typing has an undefined text and shows all venues. A text that was
   * typed and then cleared is an empty string and shows none. Anything else matches any part of
   * the label, regardless of case.
   */
  protected readonly filteredLocationList = computed(() => {
    const searchText = this.venueSearch()?.text?.toLowerCase();
    const hasNotTyped = searchText === undefined;
    if (hasNotTyped) return this.allVenues();
    if (!searchText) return [];
    return this.allVenues().filter((venue) => venueLabel(venue).toLowerCase().includes(searchText));
  });

  /** Changes of the website's settings that aren't saved yet. */
  private readonly settingsChanges = signal<Partial<SiteSettings>>({});
  /**
   * Unsaved changes are spread last, so they override the stored values and the form shows them at
   * once.
   */
  protected readonly siteSetting = computed(() => ({ ...this.storedSettings(), ...this.settingsChanges() }));
  protected readonly reelLayouts = computed(() => {
    const { desktopFeaturedReel, mobileFeaturedReel } = this.siteSetting();
    return { desktop: desktopFeaturedReel || 'layered', mobile: mobileFeaturedReel || 'layered' };
  });
  /** The account whose posts are shown: the one entered for this page, or else the one in the website's settings. */
  protected readonly feedHandle = computed(() => {
    // A missing `feedChoice` counts as Twitter, as in `chooseFeed`. The handles are joined with
    // `||`, so a handle that was emptied on this page also falls back to the one in the settings.
    const { feedChoice, twitterHandle, instagramHandle } = this.homeData();
    const { twitter, Instagram: instagram } = this.storedSettings()?.socialAccounts ?? {};
    const isInstagram = feedChoice === 'instagram';
    return (isInstagram ? instagramHandle || instagram : twitterHandle || twitter) ?? '';
  });
  protected readonly feedSummary = computed(() => {
    const handle = this.feedHandle();
    if (!handle) return this.language.text('website.home.noHandle');
    const network = this.homeData().feedChoice === 'instagram' ? 'Instagram' : 'Twitter';
    return `${network}: ${handle}`;
  });
  protected readonly venueLabel = venueLabel;

  async ngOnInit(): Promise<void> {
    const page = this.page();
    // Only the venues are used from the result. Waiting for the labels holds back `editedPage`, so
    // that the default sections aren't built from an empty list.
    const [venues] = await Promise.all([
      this.events.getEventFixtureAddresses(),
      firstDefinedValue(this.labelService.currentContactLabels),
    ]);
    this.venues.set(venues);
    const initialData = initialHomePageData(page);
    // The page as received, without the added defaults, is the first basis for `savePage`.
    this.latestSavedPage = page;
    this.joinData.set(toLinkTarget(initialData.fixturesResults.calendarUrl));
    this.newsData.set(toLinkTarget(initialData.newsUrl));
    this.editedPage.set({ ...page, data: initialData });
    // Looks at the saved data and not at `initialData`, which already contains the defaults. A
    // page that never had match settings is therefore saved once without any edit.
    const hasSavedSettings = !!savedPageData(page).fixturesResults;
    if (!hasSavedSettings) {
      this.pageSaver.schedule();
    }
  }

  protected async reloadVenues(): Promise<void> {
    // Returns to the loading state first, so that the old list isn't offered during the request.
    this.venues.set(undefined);
    const venues = await this.events.getEventFixtureAddresses();
    this.venues.set(venues);
  }

  /**
   * Destruction can't wait for a request, so pending changes are sent without awaiting the result.
   * After a finished close this is skipped, because it could save what the person has just
   * discarded.
   */
  ngOnDestroy(): void {
    this.draft.clear();
    if (this.isFinished) return;
    void this.pageSaver.saveNow();
    void this.settingsSaver.saveNow();
  }

  protected override async canLeave(): Promise<boolean> {
    const canClose = await this.saveBeforeClosing.run();
    // Anything but a positive result keeps the editor open.
    return !!canClose;
  }

  protected override resultOnDismiss(): boolean {
    return this.hasSavedChanges;
  }

  protected async saveAndClose(): Promise<void> {
    const canClose = await this.saveBeforeClosing.run();
    if (canClose) {
      await this.close(this.hasSavedChanges);
    }
  }

  /** Saves everything before closing. If this fails, the person can stay and keep their changes. Returns true to close. */
  protected readonly saveBeforeClosing = new Task(async () => {
    if (!this.hasUnsavedChanges()) return true;

    const { offline } = await this.offlineCheck.checkNow();
    // Skip saving without a connection, so that the person can still leave.
    if (!offline) {
      // The results are ignored on purpose: the check below asks for pending changes again, which
      // also covers edits made during the requests.
      await Promise.all([this.pageSaver.saveNow(), this.settingsSaver.saveNow()]);
    }
    // The question is only asked if something is still unsaved, be it after a failed save or
    // without a connection.
    const canClose = !this.hasUnsavedChanges() || (await this.alerts.confirmDiscard());
    if (!canClose) return false;

    // Set before cancelling, so that `ngOnDestroy` doesn't send the discarded changes. Cancelling
    // the savers stops the saves that are still scheduled.
    this.isFinished = true;
    this.pageSaver.cancel();
    this.settingsSaver.cancel();
    return true;
  });

  private hasUnsavedChanges(): boolean {
    return this.hasChanges() || this.hasSSChange();
  }

  protected chooseFeed(selectedFeed: unknown): void {
    // Every value other than `instagram` is treated as Twitter. Comparing with the previous choice
    // avoids a save when, for example, Twitter is selected and no choice was stored.
    const feedChoice = selectedFeed === 'instagram' ? 'instagram' : 'twitter';
    const previousChoice = this.homeData().feedChoice || 'twitter';
    if (feedChoice !== previousChoice) {
      this.markChanges({ feedChoice });
    }
  }

  /**
   * Creates a new object, because the computed values only update when the signal gets a new
   * reference.
   */
  protected changePage(changes: Partial<SitePage>): void {
    this.editedPage.update((page) => (page ? { ...page, ...changes } : undefined));
    this.pageSaver.schedule();
  }

  /**
   * Merges only the top level, so a nested object in `changes` replaces the old one completely.
   * Use `changeMatches` for single fields of `fixturesResults`. Before the page is loaded, nothing
   * is changed or scheduled.
   */
  protected markChanges(changes: HomePageData): void {
    const { data } = this.editedPage() ?? {};
    if (data) {
      this.changePage({ data: { ...data, ...changes } });
    }
  }

  protected changeMatches(changes: Partial<NonNullable<HomePageData['fixturesResults']>>): void {
    // Merges one level deeper than `markChanges`, so that new sections, for instance, keep the
    // calendar's address. If there are no match settings yet, they start as shown.
    const { fixturesResults = { show: true } } = this.homeData();
    this.markChanges({ fixturesResults: { ...fixturesResults, ...changes } });
  }

  protected infoChanged(): void {
    // The editor is undefined while it isn't rendered, and the stored text must then stay as it
    // is.
    const editor = this.infoField();
    if (editor) {
      this.markChanges({ infoText: editor.getHtml() });
    }
  }

  /** Sets the page for the calendar. The address of another website is only used once it is complete. */
  protected setCalendar(target: LinkTarget): void {
    // The field always keeps the entered target, while the page keeps its last valid address until
    // the new one is complete.
    this.joinData.set(target);
    if (isValidTarget(target)) {
      this.changeMatches({ calendarUrl: target.page });
    }
  }

  protected setNews(target: LinkTarget): void {
    this.newsData.set(target);
    if (isValidTarget(target)) {
      this.markChanges({ newsUrl: target.page });
    }
  }

  protected doReorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;
    // Stores the whole list, so reordering the default sections turns them into an explicit
    // selection.
    this.changeMatches({ sections: withItemMoved(this.selectedSections(), previousIndex, currentIndex) });
  }

  /** Lets the person choose the sections whose matches are shown. */
  protected async editSessions(): Promise<void> {
    const inputs = { sections: this.selectedSections() };
    const modalStyle = { cssClass: 'edit-contacts', backdropDismiss: false };
    const sections = await this.modals.open(homeSections, inputs, modalStyle);
    // Closing the modal without a result changes nothing, but an empty array is truthy and is
    // stored as "no sections".
    if (sections) {
      this.changeMatches({ sections });
    }
  }

  protected showDropDownList(fieldIndex: number, { target }: Event): void {
    // Opening the same field again would reset the search and lose the typed text.
    const isAlreadyOpen = this.venueSearch()?.fieldIndex === fieldIndex;
    if (isAlreadyOpen) return;

    this.venueSearch.set({ fieldIndex });
    const field = (target as Element).closest('.slot');
    const scrollToField = () => field?.scrollIntoView({ block: 'nearest' });
    // The list only exists after the next rendering, so scrolling earlier would miss its height.
    // The injector is passed because an event handler runs outside an injection context.
    afterNextRender(scrollToField, { injector: this.injector });
  }

  protected searchLocations(text: string, fieldIndex: number): void {
    this.venueSearch.set({ fieldIndex, text });
  }

  /** Closes the list of venues when the person leaves the field. */
  protected hideDropdown(fieldIndex: number): void {
    // When the person moves straight to another field, that field may already have opened its
    // list, which must not be closed here.
    const isOpen = this.venueSearch()?.fieldIndex === fieldIndex;
    if (isOpen) {
      this.venueSearch.set(undefined);
    }
  }

  protected selectAddress(venue: EventVenue, fieldIndex: number): void {
    // Copies the array, since the computed value must not be mutated. Choosing c in the empty
    // third field after a and b writes to index 2 and so appends it; a lower index replaces that
    // venue.
    const venueIds = [...this.selectedVenueIds()];
    venueIds[fieldIndex] = venue.addressId;
    this.markChanges({ locations: venueIds });
    this.venueSearch.set(undefined);
  }

  protected removeSelectedAddress(fieldIndex: number): void {
    // Compares positions and not ids, so only this field is removed even if a venue was selected
    // twice.
    const remainingIds = this.selectedVenueIds().filter((_id, index) => index !== fieldIndex);
    this.markChanges({ locations: remainingIds });
    this.venueSearch.set(undefined);
  }

  protected setFeaturedReel(device: 'desktop' | 'mobile', layout: ReelLayout): void {
    // The key is built from the device, so `mobile` sets `mobileFeaturedReel`. It must match the
    // names that `reelLayouts` reads.
    this.changeSettings({ [`${device}FeaturedReel`]: layout });
  }

  protected setThumbs(notThumbSlider: boolean): void {
    // An unset value counts as false, so reporting false for it doesn't cause a save.
    const previousValue = !!this.siteSetting().notThumbSlider;
    if (notThumbSlider !== previousValue) {
      this.changeSettings({ notThumbSlider });
    }
  }

  protected showMoreMobReel(tap: Event): void {
    void this.moreInfo.moreInfo(tap, {
      heading: 'website.home.mobileReel',
      message: 'website.home.mobileReelMore',
      cssClass: 'more-info-contact-popover',
    });
  }

  private changeSettings(changes: Partial<SiteSettings>): void {
    // Collects all unsaved keys, because the draft receives the full set each time. The new object
    // also lets `saveSettings` recognize edits made during a request.
    const unsavedChanges = { ...this.settingsChanges(), ...changes };
    this.settingsChanges.set(unsavedChanges);
    this.draft.setDraft({ settings: unsavedChanges });
    this.settingsSaver.schedule();
  }

  private async saveSettings(): Promise<boolean> {
    const storedSettings = this.storedSettings();
    // Without loaded settings there is no basis to merge into, so the changes are kept and the
    // save counts as not done.
    if (!storedSettings) return false;

    const changes = this.settingsChanges();
    // Applies only the changed keys to the latest settings, so other people's changes to different
    // keys survive. The stored settings are used if no latest version is passed.
    const isSaved = await this.settings.changeSettings((latestSettings = storedSettings) => ({
      ...latestSettings,
      ...changes,
    }));
    // A different reference means that the person changed something during the request. All keys
    // are then kept, and those already sent are simply sent again with the next save.
    const hasNewerChanges = this.settingsChanges() !== changes;
    if (isSaved && !hasNewerChanges) {
      this.settingsChanges.set({});
    }
    this.recordSaveResult(isSaved);
    return isSaved;
  }

  private async savePage(): Promise<boolean> {
    const sentPage = this.editedPage();
    // Before the page is loaded there is nothing to save, which counts as success.
    if (!sentPage) return true;

    // `sentPage` is kept as a snapshot, because the person can continue editing during the request
    // and the merge below needs to know what was sent.
    const savedPage = await this.webPages.savePage(sentPage, this.latestSavedPage);
    if (savedPage) {
      // Replaced only on success, so that the next save starts from the version that the server
      // now has.
      this.latestSavedPage = savedPage;
      // Merge other people's changes with those that were made here during the request.
      this.editedPage.update((editedPage) =>
        editedPage ? mergeChanges(sentPage, editedPage, savedPage) : undefined,
      );
    }
    const isSaved = !!savedPage;
    this.recordSaveResult(isSaved);
    return isSaved;
  }

  private recordSaveResult(isSaved: boolean): void {
    this.hasSaveFailed.set(!isSaved);
    if (isSaved) {
      // Also changes `previewVersion`. A failed save leaves the time alone, so the preview keeps
      // its version.
      this.savedAt.set(Date.now());
      this.hasSavedChanges = true;
    }
  }
}

/**
 * Derives the external flag from the address, because the page's data stores only the address. A
 * missing address becomes an empty one.
 */
function toLinkTarget(url = ''): LinkTarget {
  return { page: url, pageData: null, externalDestination: isWebAddress(url) };
}
