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
  arranged,
  beginning,
  chosenVenues,
  everySection,
  type HomePageData,
  liveSections,
  liveTeams,
  venueLabel,
} from '../data/home-page';
import { isSound, type LinkTarget } from '../data/link-target';
import { moved } from '../data/moved';
import { PasteCleanService } from '../data/paste-clean.service';
import { SiteDraftService } from '../data/site-draft.service';
import { isWebAddress } from '../data/site-links';
import { SiteSettingsService } from '../data/site-settings.service';
import { SponsorsService } from '../data/sponsors.service';
import { WebMenuService } from '../data/web-menu.service';
import { WebPagesService } from '../data/web-pages.service';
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
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly contactLabels = toSignal(this.labelService.currentContactLabels);
  private readonly storedSettings = toSignal(this.settings.getViewSiteSettings());
  private readonly sponsorGroups = toSignal(inject(SponsorsService).getViewAllSponsors());
  protected readonly sponsorNames = computed(() => {
    const { headline } = this.sponsorGroups() ?? {};
    const names = headline?.map(({ sponsorName }) => sponsorName).join(', ');
    return names || this.language.text(`website.home.${headline ? 'noSponsors' : 'sponsorsLine'}`);
  });

  /** The page with the person's changes. Undefined until all necessary data is loaded. */
  protected readonly editedPage = signal<SitePage | undefined>(undefined);
  protected readonly data = computed((): HomePageData => this.editedPage()?.data ?? {});
  /** The latest known version on the server, which is needed to merge other people's changes. */
  private latestSavedPage?: SitePage;
  private hasSavedChanges = false;
  /** True once everything is saved, or the person has discarded the rest. Nothing may be saved after that. */
  private isFinished = false;

  private readonly pageSaver: DelayedSave = new DelayedSave(() => this.savePage(), SAVE_DELAY_MS);
  private readonly settingsSaver: DelayedSave = new DelayedSave(() => this.saveSettings());
  protected readonly hasChanges = this.pageSaver.pending;
  protected readonly hasSSChange = this.settingsSaver.pending;
  private readonly savedAt = signal(0);
  private readonly hasSaveFailed = signal(false);
  protected readonly saveState = computed(() => {
    const text = (key: string, time = '') => this.language.text(`website.editor.${key}`, { time });
    if (this.hasSaveFailed()) return { icon: 'cloud-offline-outline', text: text('unsaved') };
    if (this.hasChanges() || this.hasSSChange()) {
      return { icon: 'ellipsis-horizontal', text: text('saving') };
    }
    const time = this.savedAt() ? this.dates.toFormat(this.savedAt(), 'HH:mm') : '';
    return time ? { icon: 'checkmark', text: text('savedAt', time) } : { icon: '', text: '' };
  });

  protected readonly openPart = signal<string | undefined>(undefined);
  protected readonly highlightedSelector = computed(() => previewSelectors[this.openPart() ?? 'title'] ?? '');
  protected readonly isPreview = signal(false);
  protected readonly previewVersion = computed(() => `${this.savedAt()} ${this.draft.version()}`);

  protected readonly titlePreview = computed(() => this.menu.pageTitle(this.editedPage()?.title ?? ''));
  /** The initial text of the editor, each time it opens. */
  protected readonly initialInfoText = computed(() => {
    this.openPart();
    return untracked(() => this.data().infoText ?? '');
  });
  protected readonly infoSummary = computed(() => {
    const { body } = new DOMParser().parseFromString(
      (this.data().infoText ?? '').replace(/<(?=p|br|li|div|h\d|span|b>)/g, ' <'),
      'text/html',
    );
    return body.textContent.trim() || this.language.text('website.home.noText');
  });
  /** Home pages with live games have no contact form. */
  protected readonly hasLiveGames = computed(() => !!this.club().sitesData?.setup?.liveGamesLayout);
  protected readonly hasContacts = computed(() => siteContacts(this.club()).length > 0);

  private readonly selectedSections = computed(
    () => this.data().fixturesResults?.sections ?? everySection(this.contactLabels() ?? []),
  );
  /** The sections that are shown, in their order. If a section was deleted, it has no label. */
  protected readonly allSections = computed(() => {
    const labels = this.contactLabels() ?? [];
    const sections = liveSections(labels);
    return this.selectedSections().map((section) => ({
      section,
      label: sections.find(({ contactLabelId }) => contactLabelId === section.sectionContactLabelId),
      teams: liveTeams(labels, section.sectionContactLabelId)
        .filter(({ contactLabelId }) => section.teamContactLabelIds.includes(contactLabelId))
        .map(({ name }) => name)
        .join(', '),
    }));
  });
  protected readonly sectionNames = computed(
    () =>
      this.allSections()
        .flatMap(({ label }) => label?.name ?? [])
        .join(', ') || this.language.text('website.home.noSections'),
  );

  protected readonly joinData = signal<LinkTarget>(toLinkTarget(''));
  protected readonly newsData = signal<LinkTarget>(toLinkTarget(''));
  /** The page for news: the one selected here, or else the one in the website's settings. */
  protected readonly newsTarget = computed(() => {
    const chosen = this.newsData();
    return chosen.page || chosen.externalDestination
      ? chosen
      : toLinkTarget(this.storedSettings()?.mainNewsPage);
  });

  protected readonly venues = signal<Loadable<EventVenue[]>>(undefined);
  private readonly locations = computed(() => this.venues() || []);
  protected readonly selectedVenueIds = computed(() => chosenVenues(this.data(), this.locations()));
  /** The selected venues, and an empty field to add another one. */
  protected readonly venueFields = computed(() => {
    const labels = this.selectedVenueIds().map((id) => {
      const venue = this.locations().find(({ addressId }) => addressId === id);
      return venue ? venueLabel(venue) : '';
    });
    return labels.at(-1) === '' ? labels : [...labels, ''];
  });
  protected readonly venueNames = computed(() => {
    if (!this.venues()) return '';
    const chosen = this.locations().filter(({ addressId }) => this.selectedVenueIds().includes(addressId));
    return chosen.map(({ venueName }) => venueName).join(', ') || this.language.text('website.home.noVenue');
  });
  /** The number of the venue field whose list is open, and the text that the person has typed there. */
  protected readonly venueSearch = signal<{ slot: number; text?: string } | undefined>(undefined);
  protected readonly filteredLocationList = computed(() => {
    const text = this.venueSearch()?.text?.toLowerCase();
    if (text === '') return [];
    return this.locations().filter((venue) => !text || venueLabel(venue).toLowerCase().includes(text));
  });

  /** Changes of the website's settings that aren't saved yet. */
  private readonly settingsChanges = signal<Partial<SiteSettings>>({});
  protected readonly siteSetting = computed(() => ({ ...this.storedSettings(), ...this.settingsChanges() }));
  protected readonly reelLayouts = computed(() => {
    const { desktopFeaturedReel, mobileFeaturedReel } = this.siteSetting();
    return { desktop: desktopFeaturedReel || 'layered', mobile: mobileFeaturedReel || 'layered' };
  });
  /** The account whose posts are shown: the one entered for this page, or else the one in the website's settings. */
  protected readonly feedHandle = computed(() => {
    const { feedChoice, twitterHandle, instagramHandle } = this.data();
    const { twitter, Instagram } = this.storedSettings()?.socialAccounts ?? {};
    return (feedChoice === 'instagram' ? instagramHandle || Instagram : twitterHandle || twitter) ?? '';
  });
  protected readonly feedSummary = computed(() => {
    const network = this.data().feedChoice === 'instagram' ? 'Instagram' : 'Twitter';
    return this.feedHandle()
      ? `${network}: ${this.feedHandle()}`
      : this.language.text('website.home.noHandle');
  });
  protected readonly venueLabel = venueLabel;

  async ngOnInit(): Promise<void> {
    const page = this.page();
    const [venues] = await Promise.all([
      this.events.getEventFixtureAddresses(),
      firstDefinedValue(this.labelService.currentContactLabels),
    ]);
    this.venues.set(venues);
    const data = beginning(page);
    this.latestSavedPage = page;
    this.joinData.set(toLinkTarget(data.fixturesResults.calendarUrl));
    this.newsData.set(toLinkTarget(data.newsUrl));
    this.editedPage.set({ ...page, data });
    if (!arranged(page).fixturesResults) {
      this.pageSaver.later();
    }
  }

  protected async reloadVenues(): Promise<void> {
    this.venues.set(undefined);
    this.venues.set(await this.events.getEventFixtureAddresses());
  }

  ngOnDestroy(): void {
    this.draft.clear();
    if (this.isFinished) return;
    void this.pageSaver.now();
    void this.settingsSaver.now();
  }

  protected override async canLeave(): Promise<boolean> {
    return !!(await this.saveBeforeClosing.run());
  }

  protected override resultOnDismiss(): boolean {
    return this.hasSavedChanges;
  }

  protected async saveAndClose(): Promise<void> {
    if (await this.saveBeforeClosing.run()) {
      await this.close(this.hasSavedChanges);
    }
  }

  /** Saves everything before closing. If this fails, the person can stay and keep their changes. */
  protected readonly saveBeforeClosing = new Task(async () => {
    if (this.hasChanges() || this.hasSSChange()) {
      // Skip saving without a connection, so that the person can still leave.
      const { offline } = await this.offlineCheck.checkNow();
      if (!offline) {
        await Promise.all([this.pageSaver.now(), this.settingsSaver.now()]);
      }
      const isLeft = (!this.hasChanges() && !this.hasSSChange()) || (await this.alerts.confirmDiscard());
      if (!isLeft) return false;
      this.isFinished = true;
      for (const saver of [this.pageSaver, this.settingsSaver]) {
        saver.stop();
      }
    }
    return true;
  });

  protected chooseFeed(choice: unknown): void {
    const feedChoice = choice === 'instagram' ? 'instagram' : 'twitter';
    if (feedChoice !== (this.data().feedChoice || 'twitter')) {
      this.markChanges({ feedChoice });
    }
  }

  protected changePage(changes: Partial<SitePage>): void {
    this.editedPage.update((page) => page && { ...page, ...changes });
    this.pageSaver.later();
  }

  protected markChanges(changes: HomePageData): void {
    const { data } = this.editedPage() ?? {};
    if (data) {
      this.changePage({ data: { ...data, ...changes } });
    }
  }

  protected changeMatches(changes: Partial<NonNullable<HomePageData['fixturesResults']>>): void {
    const { fixturesResults = { show: true } } = this.data();
    this.markChanges({ fixturesResults: { ...fixturesResults, ...changes } });
  }

  protected infoChanged(): void {
    const field = this.infoField();
    if (field) {
      this.markChanges({ infoText: field.getHtml() });
    }
  }

  /** Sets the page for the calendar. The address of another website is only used once it is complete. */
  protected setCalendar(target: LinkTarget): void {
    this.joinData.set(target);
    if (isSound(target)) {
      this.changeMatches({ calendarUrl: target.page });
    }
  }

  protected setNews(target: LinkTarget): void {
    this.newsData.set(target);
    if (isSound(target)) {
      this.markChanges({ newsUrl: target.page });
    }
  }

  protected doReorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;
    this.changeMatches({ sections: moved(this.selectedSections(), previousIndex, currentIndex) });
  }

  protected async editSessions(): Promise<void> {
    const look = { cssClass: 'edit-contacts', backdropDismiss: false };
    const chosen = await this.modals.open(homeSections, { sections: this.selectedSections() }, look);
    if (chosen) {
      this.changeMatches({ sections: chosen });
    }
  }

  protected showDropDownList(slot: number, { target }: Event): void {
    if (this.venueSearch()?.slot === slot) return;
    this.venueSearch.set({ slot });
    const place = (target as Element).closest('.slot');
    afterNextRender(() => place?.scrollIntoView({ block: 'nearest' }), { injector: this.injector });
  }

  protected searchLocations(text: string, slot: number): void {
    this.venueSearch.set({ slot, text });
  }

  /** Closes the list of venues when the person leaves the field. */
  protected hideDropdown(slot: number): void {
    if (this.venueSearch()?.slot === slot) {
      this.venueSearch.set(undefined);
    }
  }

  protected selectAddress({ addressId }: EventVenue, slot: number): void {
    const locations = [...this.selectedVenueIds()];
    locations[slot] = addressId;
    this.markChanges({ locations });
    this.venueSearch.set(undefined);
  }

  protected removeSelectedAddress(slot: number): void {
    this.markChanges({ locations: this.selectedVenueIds().filter((_, at) => at !== slot) });
    this.venueSearch.set(undefined);
  }

  protected setFeaturedReel(device: 'desktop' | 'mobile', layout: ReelLayout): void {
    this.changeSettings({ [`${device}FeaturedReel`]: layout });
  }

  protected setThumbs(notThumbSlider: boolean): void {
    if (notThumbSlider !== !!this.siteSetting().notThumbSlider) {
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
    this.settingsChanges.update((before) => ({ ...before, ...changes }));
    this.draft.show({ settings: this.settingsChanges() });
    this.settingsSaver.later();
  }

  private async saveSettings(): Promise<boolean> {
    const begun = this.storedSettings();
    if (!begun) return false;

    const changes = this.settingsChanges();
    const saved = await this.settings.change((latest) => ({ ...(latest ?? begun), ...changes }));
    if (saved && changes === this.settingsChanges()) {
      this.settingsChanges.set({});
    }
    return this.recordSaveResult(saved);
  }

  private async savePage(): Promise<boolean> {
    const sent = this.editedPage();
    if (!sent) return true;
    const stored = await this.webPages.savePage(sent, this.latestSavedPage);
    if (stored) {
      this.latestSavedPage = stored;
      // Merge other people's changes with those that were made here during the request.
      this.editedPage.update((now) => now && mergeChanges(sent, now, stored));
    }
    return this.recordSaveResult(!!stored);
  }

  private recordSaveResult(saved: boolean): boolean {
    this.hasSaveFailed.set(!saved);
    if (saved) {
      this.savedAt.set(Date.now());
      this.hasSavedChanges = true;
    }
    return saved;
  }
}

function toLinkTarget(page = ''): LinkTarget {
  return { page, pageData: null, externalDestination: isWebAddress(page) };
}
