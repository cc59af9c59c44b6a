import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  linkedSignal,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { ActivatedRoute } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toExternalUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { appPalette } from '@app/sign-up/data/new-club';
import { Environment } from '@common/environment';
import type { ClubSitesData } from '@common/wire/session';
import type { ReelLayout, SiteSettings } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { ReelLayoutsComponent } from '../components/reel-layouts.component';
import { SiteHeadComponent } from '../components/site-head.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { DelayedSave } from '../data/delayed-save';
import { checkRows, type EmailListRow, rowsOf } from '../data/email-lists';
import { SiteDraftService } from '../data/site-draft.service';
import { SiteFilesService } from '../data/site-files.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebImagesService } from '../data/web-images.service';
import { WebPagesService } from '../data/web-pages.service';
import { launchSteps, redirectMap, seoReview, siteImageLibrary } from '../website.screens';

type Colours = NonNullable<ClubSitesData['siteColours']>;
type Content = NonNullable<ClubSitesData['sitesContent']>;
type EmailLists = NonNullable<ClubSitesData['clubEmail']>;

/** The delay before a failed save is repeated. */
const RETRY_DELAY_MS = 10_000;

/** The settings of the whole website. They are saved automatically. */
@Component({
  selector: 'app-site-settings',
  imports: [
    ionic,
    LoadingStateComponent,
    ColorPickerComponent,
    FormsModule,
    SitePreviewComponent,
    SiteSwitchComponent,
    ReelLayoutsComponent,
    SiteHeadComponent,
    TranslatePipe,
  ],
  host: { '(document:pointerdown)': 'saveOnOutsideClick($event)' },
  templateUrl: './site-settings.page.html',
  styleUrls: ['./beside-site.css', './site-settings.page.css'],
})
export class SiteSettingsPage implements OnDestroy {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  protected readonly draft = inject(SiteDraftService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  protected readonly settings = inject(SiteSettingsService);
  private readonly images = inject(WebImagesService);
  private readonly sites = inject(SiteFilesService);
  private readonly toasts = inject(ToastService);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly iconField = viewChild<ElementRef<HTMLInputElement>>('icon');
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly storedSettings = toSignal(this.settings.getViewSiteSettings());

  protected readonly settingsSaver: DelayedSave = this.createSaver(() => this.saveSettings());
  protected readonly contentSaver: DelayedSave = this.createSaver(() => this.saveContent());
  protected readonly colourSaver: DelayedSave = this.createSaver(() =>
    this.settings.saveSiteColours(this.colours(), this.initialColours()),
  );
  protected readonly emails: DelayedSave = this.createSaver(() => this.saveEmailLists());
  protected readonly saved = signal(false);
  private readonly savers = [this.settingsSaver, this.emails, this.contentSaver, this.colourSaver];
  protected readonly hasPending = computed(() => this.savers.some(({ pending }) => pending()));

  private readonly contactsSection = viewChild<ElementRef<HTMLElement>>('contacts');
  private readonly hasEntered = signal(false);

  /** The saved settings that the person started from. They stay the same while there are unsaved changes. */
  private readonly initialSettings = linkedSignal<SiteSettings | undefined, SiteSettings | undefined>({
    source: () => this.storedSettings(),
    computation: (stored, last) => (this.settingsSaver.pending() ? last?.value : stored),
  });
  protected readonly siteSetting = linkedSignal(() => this.initialSettings());
  protected readonly sitesData = computed(() => this.club().sitesData);
  private readonly initialColours = linkedSignal<Colours, Colours>({
    source: () => {
      // Without its own colours, the website has those of the club. All three are saved as soon as one is changed.
      const { bgColor, textColor, highlight } = this.club().branding;
      const own = {
        primary: bgColor || appPalette.primary,
        primaryContrast: textColor || appPalette.primaryContrast,
        secondary: highlight || appPalette.secondary,
      };
      return this.sitesData()?.siteColours ?? own;
    },
    computation: (stored, last) => (this.colourSaver.pending() && last ? last.value : stored),
  });
  protected readonly colours = linkedSignal(() => this.initialColours());
  protected readonly sitesContent = linkedSignal<Content, Content>({
    source: () => ({
      publishedEvents: false,
      teamNews: false,
      promotedContent: false,
      ...this.sitesData()?.sitesContent,
    }),
    computation: (stored, last) => (this.contentSaver.pending() && last ? last.value : stored),
  });
  /** The switches that were changed since the last save. */
  private unsavedContent: Content = {};
  private readonly initialEmailLists = linkedSignal<EmailLists, EmailLists>({
    source: () => this.sitesData()?.clubEmail ?? { general: [''] },
    computation: (stored, last) => (this.emails.pending() && last ? last.value : stored),
  });
  protected readonly siteContacts = linkedSignal(() => rowsOf(this.initialEmailLists()));

  /** The website's own address from the settings, or else the club's domain if it is live. */
  private readonly ownUrl = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    const live = status === 'AWSREADY' && setup?.domain ? `https://www.${setup.domain}` : '';
    return this.siteSetting()?.siteURL?.trim() || live;
  });
  protected readonly siteURL = computed(
    () => this.ownUrl() || `${Environment.clubSitesHost}/${this.club().club}/`,
  );
  protected readonly isLaunching = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    return !!setup && status !== 'AWSREADY';
  });
  protected readonly newsIndexPages = computed(
    () => this.pages()?.filter(({ template }) => template === 'News index') ?? [],
  );
  /** The address of the icon never changes, so this number makes the browser load a new icon. */
  protected readonly iconVersion = signal(0);
  protected readonly headerImage = computed(() => {
    const source = this.siteSetting()?.defaultHeaderImage;
    return source && toSafeImageUrl(source);
  });
  protected readonly reelSection = signal<'desktop' | 'mobile'>('desktop');
  protected readonly reelLayout = computed(() => {
    const { desktopFeaturedReel, mobileFeaturedReel } = this.siteSetting() ?? {};
    return this.reelSection() === 'desktop' ? desktopFeaturedReel : mobileFeaturedReel;
  });

  /** The part of the page that is highlighted in the preview. */
  protected readonly highlightedSelector = signal('');

  protected readonly socialNetworks = ['facebook', 'twitter', 'Instagram'] as const;
  protected readonly settingNames = ['notThumbSlider', 'newsCardsLongHeadings', 'makeAccessible'] as const;
  protected readonly contentNames = ['publishedEvents', 'teamNews', 'promotedContent'] as const;
  protected readonly colourNames = ['primary', 'primaryContrast', 'secondary'] as const;

  constructor() {
    // Show unsaved changes in the preview. After the first change, this also includes other people's changes.
    let isShown = false;
    effect(() => {
      const settings = this.siteSetting();
      const sitesData = { siteColours: this.colours(), sitesContent: this.sitesContent() };
      isShown ||= this.hasPending();
      if (settings && isShown) {
        this.draft.show({ settings, sitesData });
      }
    });
    // If the person comes from the warning about missing contacts, move the cursor to the email addresses.
    const { fragment } = inject(ActivatedRoute).snapshot;
    const leading = effect(() => {
      const section = this.contactsSection()?.nativeElement;
      if (fragment !== 'contacts' || !this.hasEntered() || !section) return;
      leading.destroy();
      void this.write(section);
    });
  }

  /** Moves the cursor to the last field of a section, once it is rendered. */
  private async write(section: HTMLElement): Promise<void> {
    const field = [...section.querySelectorAll('ion-input')].at(-1);
    await field?.getInputElement();
    await field?.setFocus();
    section.scrollIntoView({ block: 'center' });
  }

  protected ionViewDidEnter(): void {
    this.hasEntered.set(true);
  }

  /** Warns before leaving if an email address is invalid, because the lists can't be saved then. */
  async canDeactivate(): Promise<boolean> {
    this.checkEmailLists();
    const wrong = this.siteContacts().find(({ error }) => error);
    if (!wrong) return true;

    const message = this.language.text(wrong.error, { piece: wrong.piece });
    const leaves = await this.alerts.confirmDiscard('website.settings.emailsUnsaved', message);
    if (leaves) {
      this.emails.stop();
      this.siteContacts.set(rowsOf(this.initialEmailLists()));
    }
    return leaves;
  }

  ionViewWillLeave(): void {
    this.draft.clear();
    this.saveImmediately();
  }

  ngOnDestroy(): void {
    this.saveImmediately();
  }

  protected changeSettings(changes: Partial<SiteSettings>): void {
    // Mark the form as changed first, so that `initialSettings` stays the same.
    this.settingsSaver.later();
    this.siteSetting.update((settings) => settings && { ...settings, ...changes });
  }

  protected changeSocialAccount(name: (typeof this.socialNetworks)[number], value: string): void {
    const known = this.siteSetting()?.socialAccounts;
    const accounts = known ?? { facebook: '', twitter: '', youtube: '', Instagram: '' };
    this.changeSettings({ socialAccounts: { ...accounts, [name]: value.trim() } });
  }

  protected toggleSetting(name: (typeof this.settingNames)[number], isOn: boolean): void {
    if (!!this.siteSetting()?.[name] !== isOn) {
      this.changeSettings({ [name]: isOn });
    }
  }

  protected toggleContent(name: (typeof this.contentNames)[number], isOn: boolean): void {
    if (!!this.sitesContent()[name] === isOn) return;
    this.contentSaver.later();
    this.unsavedContent = { ...this.unsavedContent, [name]: isOn };
    this.sitesContent.update((content) => ({ ...content, [name]: isOn }));
  }

  protected setColour(name: keyof Colours, colour: string): void {
    if (this.colours()[name] === colour) return;
    this.highlightedSelector.set('');
    this.colourSaver.later();
    this.colours.update((colours) => ({ ...colours, [name]: colour }));
  }

  protected showReelLayouts(section: string): void {
    this.reelSection.set(section === 'mobile' ? 'mobile' : 'desktop');
    this.highlightedSelector.set('.promo');
  }

  protected setReelLayout(layout: ReelLayout): void {
    this.highlightedSelector.set('.promo');
    const isDesktop = this.reelSection() === 'desktop';
    this.changeSettings(isDesktop ? { desktopFeaturedReel: layout } : { mobileFeaturedReel: layout });
  }

  protected changeEmailList(at: number, changes: Partial<EmailListRow>): void {
    this.emails.later();
    this.siteContacts.update((rows) =>
      rows.map((row, place) => (place === at ? { ...row, ...changes } : row)),
    );
  }

  /** Shows errors once the person has left the field. */
  protected checkEmailLists(): void {
    if (this.emails.pending()) {
      this.siteContacts.update((rows) => checkRows(rows).rows);
    }
  }

  protected addEmailList(): void {
    this.emails.later();
    this.siteContacts.update((rows) => [...rows, { label: '', emails: '', error: '', piece: '' }]);
  }

  protected removeEmailList(at: number): void {
    this.emails.later();
    this.siteContacts.update((rows) => rows.filter((_, place) => place !== at));
  }

  protected chooseIcon(): void {
    this.iconField()?.nativeElement.click();
  }

  protected async faviconSelected(event: Event): Promise<void> {
    const field = event.target as HTMLInputElement;
    const [image] = field.files ?? [];
    // Clear the field, so that the same picture can be selected again after an error.
    field.value = '';
    if (!image) return;
    try {
      const favicon = await this.loader.withLoader(() => this.sites.generateFavicon(this.club().club, image));
      this.iconVersion.set(Date.now());
      this.changeSettings({ favicon });
    } catch (error) {
      console.warn('The icon was not made', error);
      void this.toasts.presentToast('website.notSaved');
    }
  }

  protected async uploadImage(): Promise<void> {
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: this.images.imagesAt(this.siteSetting()?.defaultHeaderImage),
        singleImage: true,
        allowVideo: false,
        saveButton: 'Done',
        heading: 'website.images.pageHeader',
        purpose: 'cover',
        tags: ['default'],
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (chosen) {
      this.changeSettings({ defaultHeaderImage: chosen[0]?.imgUrl ?? '' });
    }
  }

  protected async copyToClipboard(): Promise<void> {
    await this.clipboard.write({ string: this.siteURL() });
  }

  protected readonly toExternalUrl = toExternalUrl;

  protected explainSiteStatus(tap: Event): void {
    const heading = 'website.settings.status';
    void this.moreInfo.moreInfo(tap, { heading, message: 'website.settings.statusMore' });
  }

  protected async openLaunchProgressModal(): Promise<void> {
    await this.modals.open(launchSteps, {}, { cssClass: 'modal-fullscreen-center' });
  }

  protected async openSeoReview(): Promise<void> {
    await this.modals.open(seoReview, {}, { cssClass: 'modal-fullscreen-center' });
  }

  protected async openRedirects(): Promise<void> {
    await this.settingsSaver.now();
    await this.modals.open(redirectMap, {}, { cssClass: 'modal-fullscreen-center' });
  }

  private async saveSettings(): Promise<boolean> {
    const settings = this.siteSetting();
    if (!settings) return true;
    const saved = await this.settings.save({ ...settings, siteURL: this.ownUrl() }, this.initialSettings());
    this.saved.set(saved);
    return saved;
  }

  private async saveContent(): Promise<boolean> {
    const changed = this.unsavedContent;
    const saved = await this.settings.saveSiteContent(changed);
    // Switches that were changed during the request still have to be saved.
    if (saved && this.unsavedContent === changed) {
      this.unsavedContent = {};
    }
    return saved;
  }

  private async saveEmailLists(): Promise<boolean> {
    const { rows, lists } = checkRows(this.siteContacts());
    this.siteContacts.set(rows);
    return !!lists && this.settings.saveSiteDataEmail(lists, this.initialEmailLists());
  }

  /** Creates a `DelayedSave` that does nothing after the person has switched to another club. */
  private createSaver(save: () => Promise<boolean>): DelayedSave {
    const { club } = this.club();
    const isHere = () => this.club().club === club;
    return new DelayedSave(() => (isHere() ? save() : Promise.resolve(true)), undefined, RETRY_DELAY_MS);
  }

  /** Saves immediately when the person clicks outside this page, because they may switch clubs. */
  protected saveOnOutsideClick({ target }: Event): void {
    if (target instanceof Node && !this.element.contains(target)) {
      this.saveImmediately();
    }
  }

  private saveImmediately(): void {
    for (const saver of this.savers) {
      void saver.now();
    }
  }
}
