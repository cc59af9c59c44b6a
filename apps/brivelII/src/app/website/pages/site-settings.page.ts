/*
 * Edits four groups of website settings and saves each one by itself after a delay: general
 * settings, content switches, colours and email lists. Each group has a `DelayedSave` and a
 * `linkedSignal` that takes over stored values, but keeps its value while that saver is pending,
 * so arriving data doesn't overwrite unsaved edits. Methods that change a group first schedule its
 * saver and then update its signal. An effect passes the edited values to `SiteDraftService` for
 * the preview. Leaving the page, destroying it or pressing outside it saves without the delay.
 */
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
import { CameraService } from '@app/platform/data/camera.service';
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
import { checkEmailLists, type EmailListRow, toEmailListRows } from '../data/email-lists';
import { SiteDraftService } from '../data/site-draft.service';
import { SiteFilesService } from '../data/site-files.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebImagesService } from '../data/web-images.service';
import { WebPagesService } from '../data/web-pages.service';
import { launchSteps, redirectMap, seoReview, siteImageLibrary } from '../website.screens';

/**
 * The club's data may lack each of these parts. The signals below fill in defaults, so the rest of
 * the class can work with types without undefined.
 */
type Colours = NonNullable<ClubSitesData['siteColours']>;
type Content = NonNullable<ClubSitesData['sitesContent']>;
type EmailLists = NonNullable<ClubSitesData['clubEmail']>;

/** The delay before a failed save is repeated. */
const RETRY_DELAY_MS = 10_000;
/** Selects the featured items on the home page, to highlight them in the preview. */
const REEL_SELECTOR = '.promo';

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
  private readonly camera = inject(CameraService);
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
  /**
   * Must stay above the savers. Fields are initialised in order, and `createSaver` reads the club
   * immediately.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly storedSettings = toSignal(this.settings.getViewSiteSettings());

  /**
   * The savers get functions instead of values, so each save reads the signals at the time when it
   * runs, including edits made after it was scheduled.
   */
  protected readonly settingsSaver: DelayedSave = this.createSaver(() => this.saveSettings());
  protected readonly contentSaver: DelayedSave = this.createSaver(() => this.saveContent());
  protected readonly colourSaver: DelayedSave = this.createSaver(() =>
    this.settings.saveSiteColours(this.colours(), this.initialColours()),
  );
  protected readonly emailListSaver: DelayedSave = this.createSaver(() => this.saveEmailLists());
  /**
   * Set by `saveSettings` alone. The other three savers don't change it.
   */
  protected readonly isSaved = signal(false);
  /**
   * `hasPending` and `saveImmediately` go through this list, so a saver that is missing here would
   * not be saved when the person leaves.
   */
  private readonly savers = [this.settingsSaver, this.emailListSaver, this.contentSaver, this.colourSaver];
  protected readonly hasPending = computed(() => this.savers.some(({ isPending }) => isPending()));

  private readonly contactsSection = viewChild<ElementRef<HTMLElement>>('contacts');
  /**
   * Set when Ionic has finished the transition to this page. `focusContactsWhenReady` waits for
   * it.
   */
  private readonly hasEntered = signal(false);

  /** The saved settings that the person started from. They stay the same while there are unsaved changes. */
  private readonly initialSettings = linkedSignal<SiteSettings | undefined, SiteSettings | undefined>({
    // When a save is scheduled, the computation runs again and returns the previous object.
    // Because that is the same reference, `siteSetting` isn't reset and keeps the edits. When the
    // saver is no longer pending, the latest stored settings are taken over.
    source: () => this.storedSettings(),
    computation: (storedSettings, previous) =>
      this.settingsSaver.isPending() ? previous?.value : storedSettings,
  });
  /**
   * The edited copy that the form shows. A new value of `initialSettings` replaces it. Undefined
   * until the settings are loaded.
   */
  protected readonly siteSetting = linkedSignal(() => this.initialSettings());
  protected readonly sitesData = computed(() => this.club().sitesData);
  /**
   * The first computation has no `previous`, so the stored colours are used even if the saver were
   * pending. The two signals for content and email lists follow the same pattern.
   */
  private readonly initialColours = linkedSignal<Colours, Colours>({
    source: () => {
      const { bgColor, textColor, highlight } = this.club().branding;
      // Each missing or empty club colour is replaced on its own. For example, a club with only a
      // `bgColor` keeps it as `primary` and gets the other two from the app's palette.
      const clubColours = {
        primary: bgColor || appPalette.primary,
        primaryContrast: textColor || appPalette.primaryContrast,
        secondary: highlight || appPalette.secondary,
      };
      // Colours stored for the website replace the club's colours as a whole. The two sets are not
      // mixed.
      return this.sitesData()?.siteColours ?? clubColours;
    },
    computation: (storedColours, previous) =>
      this.colourSaver.isPending() && previous ? previous.value : storedColours,
  });
  protected readonly colours = linkedSignal(() => this.initialColours());
  protected readonly sitesContent = linkedSignal<Content, Content>({
    // The defaults come before the stored values, so a stored `true` wins and a switch that was
    // never stored is off.
    source: () => ({
      publishedEvents: false,
      teamNews: false,
      promotedContent: false,
      ...this.sitesData()?.sitesContent,
    }),
    computation: (storedContent, previous) =>
      this.contentSaver.isPending() && previous ? previous.value : storedContent,
  });
  /** The switches that were changed since the last save. */
  private unsavedContent: Content = {};
  private readonly initialEmailLists = linkedSignal<EmailLists, EmailLists>({
    // Without stored lists, the form starts with a "general" list that has one empty address.
    source: () => this.sitesData()?.clubEmail ?? { general: [''] },
    computation: (storedLists, previous) =>
      this.emailListSaver.isPending() && previous ? previous.value : storedLists,
  });
  /**
   * The form edits rows instead of the stored lists, because a row can also hold an incomplete
   * address and its error. `checkEmailLists` turns the rows back into lists.
   */
  protected readonly siteContacts = linkedSignal(() => toEmailListRows(this.initialEmailLists()));

  /** The website's own address from the settings, or else the club's domain if it is live. */
  private readonly ownUrl = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    // Both are needed: a domain alone may still be in preparation, and the status alone gives no
    // address.
    const isDomainLive = status === 'AWSREADY' && !!setup?.domain;
    const domainUrl = isDomainLive ? `https://www.${setup.domain}` : '';
    // An address that consists only of spaces counts as missing, so the domain is used.
    return this.siteSetting()?.siteURL?.trim() || domainUrl;
  });
  /**
   * Without an address of its own, the website is found under the club's id on the common host.
   * This fallback is only for display and copying, as `saveSettings` stores `ownUrl` instead.
   */
  protected readonly siteURL = computed(
    () => this.ownUrl() || `${Environment.clubSitesHost}/${this.club().club}/`,
  );
  /**
   * A website without `setup` isn't launching, whatever its status is. With `setup`, each status
   * except 'AWSREADY' counts as launching, also a missing one.
   */
  protected readonly isLaunching = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    return !!setup && status !== 'AWSREADY';
  });
  protected readonly newsIndexPages = computed(
    () => this.pages()?.filter(({ template }) => template === 'News index') ?? [],
  );
  /** The address of the icon never changes, so this number makes the browser load a new icon. */
  protected readonly iconVersion = signal(0);
  /**
   * Undefined both while the settings are loading and if the address is empty, which is how
   * `uploadImage` stores that there is no picture.
   */
  protected readonly headerImage = computed(() => {
    const imageUrl = this.siteSetting()?.defaultHeaderImage;
    return imageUrl ? toSafeImageUrl(imageUrl) : undefined;
  });
  protected readonly reelSection = signal<'desktop' | 'mobile'>('desktop');
  protected readonly reelLayout = computed(() => {
    const { desktopFeaturedReel, mobileFeaturedReel } = this.siteSetting() ?? {};
    return this.reelSection() === 'desktop' ? desktopFeaturedReel : mobileFeaturedReel;
  });

  /** The part of the page that is highlighted in the preview. */
  protected readonly highlightedSelector = signal('');

  protected readonly socialNetworks = ['facebook', 'twitter', 'Instagram'] as const;
  /**
   * `as const` keeps the exact names, because the parameter types of the methods below are derived
   * from these lists.
   */
  protected readonly settingNames = ['notThumbSlider', 'newsCardsLongHeadings', 'makeAccessible'] as const;
  protected readonly contentNames = ['publishedEvents', 'teamNews', 'promotedContent'] as const;
  protected readonly colourNames = ['primary', 'primaryContrast', 'secondary'] as const;

  constructor() {
    // Has to be called in the constructor or a field, because `effect` needs the injection
    // context.
    this.showChangesInPreview();
    // If the person comes from the warning that the club has no email address for messages, move the cursor to this
    // setting.
    const { fragment } = inject(ActivatedRoute).snapshot;
    if (fragment === 'contacts') {
      this.focusContactsWhenReady();
    }
  }

  /**
   * Shows the settings in the preview as soon as the person has changed something. After that, the preview also shows
   * other people's changes.
   */
  private showChangesInPreview(): void {
    // A plain variable rather than a signal, because the effect must not depend on it. Once true,
    // it stays true, so the preview keeps following after the changes are saved and nothing is
    // pending.
    let hadChanges = false;
    effect(() => {
      const settings = this.siteSetting();
      // The signals are read before the condition, so that the effect depends on them from its
      // first run, even if it doesn't set a draft yet.
      const sitesData = { siteColours: this.colours(), sitesContent: this.sitesContent() };
      hadChanges = hadChanges || this.hasPending();
      if (settings && hadChanges) {
        this.draft.setDraft({ settings, sitesData });
      }
    });
  }

  private focusContactsWhenReady(): void {
    // Runs again until the section is rendered and the page has entered, in whichever order that
    // happens. Then the effect destroys itself, so that later changes don't move the cursor again.
    const waiting = effect(() => {
      const section = this.contactsSection()?.nativeElement;
      if (section && this.hasEntered()) {
        waiting.destroy();
        void this.focusLastField(section);
      }
    });
  }

  /** Moves the cursor to the last field of a section. */
  private async focusLastField(section: HTMLElement): Promise<void> {
    // If the section has no field, this is undefined. The two calls below are skipped then, and
    // the page only scrolls to the section.
    const lastField = [...section.querySelectorAll('ion-input')].at(-1);
    // Wait until the field is rendered.
    await lastField?.getInputElement();
    await lastField?.setFocus();
    section.scrollIntoView({ block: 'center' });
  }

  protected ionViewDidEnter(): void {
    this.hasEntered.set(true);
  }

  /** Warns before leaving if an email address is invalid, because the lists can't be saved then. */
  async canDeactivate(): Promise<boolean> {
    // Only the email lists can hold back the person. The other groups have no invalid values and
    // are saved by `ionViewWillLeave`.
    if (!this.emailListSaver.isPending()) return true;

    const { rows } = checkEmailLists(this.siteContacts());
    // Puts the errors into the form, so that the person sees them after deciding to stay.
    this.siteContacts.set(rows);
    const invalidRow = rows.find(({ error }) => error);
    if (!invalidRow) return true;

    // `error` is a translation key, and the address goes into its text. Only the first invalid row
    // is mentioned.
    const message = this.language.text(invalidRow.error, { piece: invalidRow.invalidEmail });
    const canDiscard = await this.alerts.confirmDiscard('website.settings.emailsUnsaved', message);
    if (canDiscard) {
      // The pending save is cancelled before the rows are built again from `initialEmailLists`,
      // which is kept back while the saver is pending.
      this.emailListSaver.cancel();
      this.siteContacts.set(toEmailListRows(this.initialEmailLists()));
    }
    return canDiscard;
  }

  ionViewWillLeave(): void {
    // Ends the preview of the draft when the person leaves. The saves below are started, but the
    // page doesn't wait for them.
    this.draft.clear();
    this.saveImmediately();
  }

  ngOnDestroy(): void {
    // Ionic can keep a page alive after the person has left it, and can also destroy one without
    // leaving it first, so both events save.
    this.saveImmediately();
  }

  protected changeSettings(changes: Partial<SiteSettings>): void {
    // Mark the form as changed first, so that `initialSettings` stays the same.
    this.settingsSaver.schedule();
    // Creates a new object, because a signal ignores an update that returns the same reference.
    // Before the settings are loaded, the value stays undefined.
    this.siteSetting.update((settings) => (settings ? { ...settings, ...changes } : undefined));
  }

  protected changeSocialAccount(network: (typeof this.socialNetworks)[number], account: string): void {
    const noAccounts = { facebook: '', twitter: '', youtube: '', Instagram: '' };
    // `changeSettings` replaces `socialAccounts` as a whole, so the accounts of the other networks
    // are copied along. This also keeps `youtube`, which has no field in `socialNetworks`.
    const accounts = this.siteSetting()?.socialAccounts ?? noAccounts;
    this.changeSettings({ socialAccounts: { ...accounts, [network]: account.trim() } });
  }

  protected toggleSetting(settingName: (typeof this.settingNames)[number], isOn: boolean): void {
    // A missing setting counts as off. An event that only repeats the current value doesn't
    // schedule a save.
    const wasOn = !!this.siteSetting()?.[settingName];
    if (isOn !== wasOn) {
      this.changeSettings({ [settingName]: isOn });
    }
  }

  protected toggleContent(contentName: (typeof this.contentNames)[number], isOn: boolean): void {
    const wasOn = !!this.sitesContent()[contentName];
    if (isOn === wasOn) return;

    this.contentSaver.schedule();
    // Must be a new object for each change, because `saveContent` compares references to notice
    // changes during its request.
    this.unsavedContent = { ...this.unsavedContent, [contentName]: isOn };
    this.sitesContent.update((content) => ({ ...content, [contentName]: isOn }));
  }

  protected setColour(colourName: keyof Colours, colour: string): void {
    if (this.colours()[colourName] === colour) return;

    this.highlightedSelector.set('');
    this.colourSaver.schedule();
    this.colours.update((colours) => ({ ...colours, [colourName]: colour }));
  }

  protected showReelLayouts(device: string): void {
    // Accepts any text from the template. Everything except 'mobile' shows the layouts for the
    // desktop.
    this.reelSection.set(device === 'mobile' ? 'mobile' : 'desktop');
    this.highlightedSelector.set(REEL_SELECTOR);
  }

  protected setReelLayout(layout: ReelLayout): void {
    this.highlightedSelector.set(REEL_SELECTOR);
    const isDesktop = this.reelSection() === 'desktop';
    // Changes only the layout of the device that is shown. The other one keeps its value.
    this.changeSettings(isDesktop ? { desktopFeaturedReel: layout } : { mobileFeaturedReel: layout });
  }

  protected changeEmailList(changedIndex: number, changes: Partial<EmailListRow>): void {
    this.emailListSaver.schedule();
    // Rows have no id, so the index identifies them. It must come from the current list, because
    // removing a row moves the later ones up.
    this.siteContacts.update((rows) =>
      rows.map((row, index) => (index === changedIndex ? { ...row, ...changes } : row)),
    );
  }

  /** Checks the email addresses when the person leaves a field, and shows errors. */
  protected checkEmailLists(): void {
    // Without unsaved changes, nothing is checked, so moving through untouched fields doesn't show
    // errors.
    if (this.emailListSaver.isPending()) {
      this.siteContacts.update((rows) => checkEmailLists(rows, { isEditing: true }).rows);
    }
  }

  protected addEmailList(): void {
    this.emailListSaver.schedule();
    // `canDeactivate` treats a row with an empty `error` as valid, so a new row starts without a
    // message.
    const emptyRow = { label: '', emails: '', error: '', invalidEmail: '' };
    this.siteContacts.update((rows) => [...rows, emptyRow]);
  }

  protected removeEmailList(removedIndex: number): void {
    this.emailListSaver.schedule();
    this.siteContacts.update((rows) => rows.filter((_row, index) => index !== removedIndex));
  }

  protected async chooseIcon(): Promise<void> {
    const iconField = this.iconField();
    if (iconField) {
      await this.camera.chooseFilesIn(iconField.nativeElement);
    }
  }

  protected async faviconSelected(event: Event): Promise<void> {
    const fileField = event.target as HTMLInputElement;
    // The file has to be taken out before the field is cleared, because clearing also empties
    // `files`.
    const [image] = fileField.files ?? [];
    // Clear the field, so that the same picture can be selected again after an error.
    fileField.value = '';
    if (!image) return;

    try {
      const { club } = this.club();
      const favicon = await this.loader.withLoader(() => this.sites.generateFavicon(club, image));
      // Only changed after the icon was made. If that fails, the version and the `favicon` setting
      // stay as they are.
      this.iconVersion.set(Date.now());
      this.changeSettings({ favicon });
    } catch (error) {
      console.warn('The icon was not made', error);
      void this.toasts.presentToast('website.notSaved');
    }
  }

  protected async uploadImage(): Promise<void> {
    const inputs = {
      imageBlockData: this.images.findImageAsList(this.siteSetting()?.defaultHeaderImage),
      singleImage: true,
      allowVideo: false,
      saveButton: 'Done',
      heading: 'website.images.pageHeader',
      purpose: 'cover',
      tags: ['default'],
    };
    // A tap beside the modal doesn't close it, so an upload isn't lost by accident.
    const modalStyle = { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    const selectedImages = await this.modals.open(siteImageLibrary, inputs, modalStyle);
    // Without a result, the header picture stays. An empty selection is a result too:
    // `selectedImages[0]` is undefined then, and the stored address becomes empty.
    if (selectedImages) {
      this.changeSettings({ defaultHeaderImage: selectedImages[0]?.imgUrl ?? '' });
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
    // Waits for pending settings to be saved before the redirects open, instead of leaving them to
    // the delay.
    await this.settingsSaver.saveNow();
    await this.modals.open(redirectMap, {}, { cssClass: 'modal-fullscreen-center' });
  }

  private async saveSettings(): Promise<boolean> {
    const settings = this.siteSetting();
    // Nothing is loaded, so there is nothing to save. `true` counts as success, so that the save
    // isn't repeated.
    if (!settings) return true;

    // If the address field is empty and the domain is live, the domain's address is stored. The
    // form's own value isn't changed by this.
    const settingsWithUrl = { ...settings, siteURL: this.ownUrl() };
    const isSaved = await this.settings.save(settingsWithUrl, this.initialSettings());
    this.isSaved.set(isSaved);
    return isSaved;
  }

  private async saveContent(): Promise<boolean> {
    // Remembers the object that is sent. If `teamNews` is switched while a change of
    // `publishedEvents` is being saved, `unsavedContent` is a new object with both, so it isn't
    // emptied below and the next save sends both. After a failed save, the changes are kept as
    // well.
    const changedContent = this.unsavedContent;
    const isSaved = await this.settings.saveSiteContent(changedContent);
    // Switches that were changed during the request still have to be saved.
    const hasNewerChanges = this.unsavedContent !== changedContent;
    if (isSaved && !hasNewerChanges) {
      this.unsavedContent = {};
    }
    return isSaved;
  }

  private async saveEmailLists(): Promise<boolean> {
    // The person may still be typing when the delay ends, so the rows are checked as during
    // editing.
    const { rows, lists } = checkEmailLists(this.siteContacts(), { isEditing: true });
    this.siteContacts.set(rows);
    const areAllValid = !!lists;
    // `lists` is missing if an address is invalid. Then no request is sent, and the result is
    // `false`, as for a failed save.
    return areAllValid && this.settings.saveSiteDataEmail(lists, this.initialEmailLists());
  }

  /** Creates a `DelayedSave` that does nothing after the person has switched to another club. */
  private createSaver(save: () => Promise<boolean>): DelayedSave {
    // Read once when the page is created. `club()` in the function below is read at each save, so
    // the two differ after a switch, and the edits of one club aren't written to another.
    const { club: originalClub } = this.club();
    const saveInSameClub = () => {
      const hasSwitchedClubs = this.club().club !== originalClub;
      // `true` reports the save as done, so that it isn't repeated after the delay for failed
      // saves.
      return hasSwitchedClubs ? Promise.resolve(true) : save();
    };
    // A parameter that gets `undefined` uses its default value, which makes it possible to set
    // only the delay for repeating.
    const defaultDelay = undefined;
    return new DelayedSave(saveInSameClub, defaultDelay, RETRY_DELAY_MS);
  }

  /** Saves immediately when the person clicks outside this page, because they may switch clubs. */
  protected saveOnOutsideClick({ target }: Event): void {
    // `contains` is also true for the page's own element. The event is `pointerdown`, which comes
    // before `click`, so the save starts while the old club is still the current one. After the
    // switch, the savers would skip it.
    const isOutside = target instanceof Node && !this.element.contains(target);
    if (isOutside) {
      this.saveImmediately();
    }
  }

  private saveImmediately(): void {
    // Starts the saves side by side without waiting, so a slow or failed one doesn't hold up the
    // others.
    for (const saver of this.savers) {
      void saver.saveNow();
    }
  }
}
