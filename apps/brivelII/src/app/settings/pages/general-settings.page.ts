import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ChatService } from '@app/chats/data/chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { BrivelSettingsService } from '@app/contacts/data/brivel-settings.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { emailPreferences } from '@app/home/home.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isWaiting } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, ResponseDefaults } from '@common/wire/contacts';
import type { Consent, CurrentUser } from '@common/wire/session';
import type { ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { EventDefaultsComponent } from '../components/event-defaults.component';
import { TeamNotificationsComponent } from '../components/team-notifications.component';
import { ManagedTeamsService } from '../data/managed-teams.service';

type Section = 'General' | 'Notifications' | 'Events';

interface Settings {
  reduceNotifications: boolean;
  quickUpload: boolean;
  optimiseChats: boolean;
  responseOptions: ResponseDefaults;
}

const HOCKEY_ASSOCIATION = 'eh';

/** The signed-in person's settings. Managers have additional ones. */
@Component({
  selector: 'app-general-settings',
  imports: [
    ionic,
    DateTimePipe,
    EventDefaultsComponent,
    StandardHeaderComponent,
    TeamNotificationsComponent,
    TranslatePipe,
  ],
  templateUrl: './general-settings.page.html',
  styleUrl: './general-settings.page.css',
  host: { '(window:pagehide)': 'savePending()' },
})
export class GeneralSettingsPage implements ViewWillEnter, ViewWillLeave {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly brivelSettings = inject(BrivelSettingsService);

  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly teamsYouManage = toSignal(inject(ManagedTeamsService).teams, { initialValue: [] });
  protected readonly isManager = computed(() => this.teamsYouManage().length > 0);

  protected readonly sections: { section: Section; label: string }[] = [
    { section: 'General', label: 'settings.generalHeading' },
    { section: 'Notifications', label: 'settings.teamNotifications' },
    { section: 'Events', label: 'settings.eventsHeading' },
  ];
  /** The section that is open at first. Links to this page can contain it. */
  readonly section = input<string>();
  /** The page to which the back button leads. */
  readonly from = input<string>();
  private readonly selectedSection = linkedSignal<Section>(
    () => this.sections.find(({ section }) => section === this.section())?.section ?? 'General',
  );
  protected readonly currentSection = computed(() => (this.isManager() ? this.selectedSection() : 'General'));

  /** Settings that the person has changed, but that aren't saved yet. */
  private readonly unsavedSettings = signal<Partial<Settings>>({});
  protected readonly settings = computed((): Settings => {
    const { brivelSettings, notificationSettings } = this.user();
    const { settingsDefault } = this.brivelSettings;
    return {
      reduceNotifications: (notificationSettings?.brivelSettings?.silent ?? -1) > 0,
      quickUpload: brivelSettings?.quickUpload ?? settingsDefault.quickUpload,
      optimiseChats: !!brivelSettings?.optimiseChats,
      responseOptions: { ...settingsDefault.responseOptions, ...brivelSettings?.responseOptions },
      ...this.unsavedSettings(),
    };
  });
  protected readonly lastOptimisedChats = computed(() => this.user().brivelSettings?.lastOptimisedChats ?? 0);
  protected readonly consentNames = ['dataConsent', 'marketingConsent'] as const;
  protected readonly consentData = signal<Consent | undefined>(undefined);
  /** The last request to save a consent. The next one waits for it, because a request contains both consents. */
  private lastConsentRequest: Promise<unknown> = Promise.resolve();

  private editedOnce = false;

  constructor() {
    // Save the changes when the app goes to the background, because phones may close it there without a warning.
    inject(AppStateService)
      .paused.pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.savePending());
  }

  async ionViewWillEnter(): Promise<void> {
    // If this is the first page after the start, wait until the person is signed in.
    const signedInUser = this.account.currentUser.pipe(filter((user) => user.userAccountId > 0));
    await firstValueFrom(signedInUser);
    // Load the settings again, because the person may have changed them on another device.
    void this.loadMember(true);
    void this.loadConsentData();
    // Update the chats. If there is no connection, the page uses the chats that are stored on the device.
    this.chats.wsSyncConversations().catch(() => undefined);
  }

  /**
   * Loads the consents to share data with the hockey association. People who no longer play can still withdraw them.
   */
  private async loadConsentData(): Promise<void> {
    const member = await firstDefinedValue(this.account.member);
    // Until the club accepts the person, it shares none of their data, so there is nothing to consent to.
    if (isWaiting(member)) return;

    const consent = await this.account.findConsent(HOCKEY_ASSOCIATION, this.user().userAccountId);
    const club = this.account.clubService.getCurrentClub();
    const needsConsent = needsHockeyConsent(club, { ...this.user(), address: member.address });
    const hasGivenConsent = !!consent && this.consentNames.some((name) => consent[name] > 0);
    const isVisible = needsConsent || hasGivenConsent;
    this.consentData.set(consent && isVisible ? consent : undefined);
  }

  ionViewWillLeave(): void {
    void this.savePending();
    if (this.editedOnce) {
      void this.reloadOwnContact();
    }
    this.editedOnce = false;
  }

  protected segmentChanged(section: unknown): void {
    this.selectedSection.set(section as Section);
  }

  /**
   * Opens a chat in which somebody can ask the support team to remove them from the club, or to close their account.
   * People can't do this themselves, because they may have open payments or children in the club.
   */
  protected async askToLeaveClub(): Promise<void> {
    const { title: club } = this.account.clubService.getCurrentClub();
    const request = await this.alerts.ask('settings.leave', 'settings.leaveHow', {
      leaveClub: 'settings.leaveClub',
      closeAccount: 'settings.closeAccount',
    });
    if (request) {
      const message = this.language.text(`settings.${request}Message`, { club });
      const closesModals = false;
      await this.chatOpener.openSupportChat(closesModals, message);
    }
  }

  protected explainSetting(event: Event, topic: 'notifications' | 'optimiseChats'): void {
    const text = (part: string) => this.language.text(`settings.info.${topic}.${part}`);
    void this.moreInfo.moreInfo(event, { heading: text('heading'), message: text('message') });
  }

  protected async updateNotifiations(isReduced: boolean): Promise<void> {
    this.changeUnsavedSettings({ reduceNotifications: isReduced });
    const { address, notificationSettings, userAccountId } = await this.loadMember();
    if (!address) {
      this.changeUnsavedSettings({ reduceNotifications: undefined });
      return;
    }

    const previousSettings = {
      silent: -1,
      oneHourSilence: -1,
      trendingContentSportIds: [],
      ...notificationSettings?.brivelSettings,
    };
    const newSettings = { ...previousSettings, silent: isReduced ? Date.now() : -1 };
    const changedSettings = { ...notificationSettings, brivelSettings: newSettings };
    this.editedOnce = true;
    const { addressId, addressBookId } = address;
    const saving = this.addressBook.updateProfileFields(
      {
        addressId,
        addressBookId,
        targetUserAccountId: userAccountId,
        updateFields: { notificationSettings: changedSettings },
      },
      { persisted: true },
    );
    this.account.updateContactIsMe({ ...this.user(), notificationSettings: changedSettings });
    this.changeUnsavedSettings({ reduceNotifications: undefined });
    const isSaved = await this.waitForSaving(saving);
    if (isSaved) return;

    const restoredSettings = { ...notificationSettings, brivelSettings: previousSettings };
    this.account.updateContactIsMe({ ...this.user(), notificationSettings: restoredSettings });
  }

  /** Shows a spinner for up to two seconds. Without a connection, the change waits on the device and is sent later. */
  private async waitForSaving<Result>(saving: Promise<Result>): Promise<Result> {
    try {
      await this.loader.withLoader(() => withTimeout(saving, 2000), undefined, { spinner: 'bubbles' });
    } catch (error) {
      const isOffline = error instanceof TimeOutError;
      if (!isOffline) throw error;
    }
    return saving;
  }

  /** Remembers changes that take effect at once on this page, but are saved only when the person leaves it. */
  protected pendingChanges(changes: Partial<Pick<Settings, 'quickUpload' | 'responseOptions'>>): void {
    this.changeUnsavedSettings(changes);
  }

  protected async savePending(): Promise<void> {
    const { quickUpload, responseOptions, ...otherSettings } = this.unsavedSettings();
    const changes: Partial<Pick<Settings, 'quickUpload' | 'responseOptions'>> = {};
    if (quickUpload !== undefined) {
      changes.quickUpload = quickUpload;
    }
    if (responseOptions) {
      changes.responseOptions = responseOptions;
    }
    const hasChanges = Object.keys(changes).length > 0;
    if (!hasChanges) return;

    // `saveUpdate` immediately adds the changes to the person's settings, so this page no longer has to remember them.
    this.unsavedSettings.set(otherSettings);
    await this.brivelSettings.saveUpdate(changes);
  }

  /** Lets people choose which emails they get. */
  protected async reviewEmail(): Promise<void> {
    const member = await this.loadMember();
    const inputs = { targetContact: member, isAdmin: false };
    const hasChanged = await this.modals.open(emailPreferences, inputs, { backdropDismiss: false });
    if (hasChanged) {
      await this.reloadOwnContact();
    }
  }

  /** Loads the signed-in person's record in the club's address book again. */
  private async reloadOwnContact(): Promise<Contact | undefined> {
    const contact = await this.addressBook.reloadContact(this.user().userAccountId);
    return contact;
  }

  protected async saveOptimiseChats(isOptimised: boolean): Promise<void> {
    this.changeUnsavedSettings({ optimiseChats: isOptimised });
    await this.loadMember();
    const isSaved = await this.addressBook.saveOptimiseChats(isOptimised);
    this.changeUnsavedSettings({ optimiseChats: undefined });
    if (!isSaved) return;

    if (isOptimised) {
      this.chats.lastCleared = 0;
    }
    const textKey = isOptimised ? 'settings.willOptimise' : 'settings.willRestore';
    void this.alerts.showMessage(`${textKey}.header`, `${textKey}.message`, 'OK');
  }

  protected async consentChange(name: keyof Consent, isGiven: boolean): Promise<void> {
    const previousConsent = this.consentData();
    if (!previousConsent) return;

    const change = { [name]: isGiven ? Date.now() : -1 };
    this.consentData.set({ ...previousConsent, ...change });
    const { userAccountId } = this.user();
    const saving = this.lastConsentRequest.then(() => this.saveConsent(change, userAccountId));
    this.lastConsentRequest = saving.catch(() => undefined);
    const isSaved = await saving;
    if (!isSaved) {
      this.consentData.update((consent) => consent && { ...consent, [name]: previousConsent[name] });
    }
  }

  private async saveConsent(change: Partial<Consent>, userAccountId: number): Promise<boolean> {
    // The request contains both consents, and the person may have withdrawn one of them on another device. Load both
    // first. If this fails, save nothing.
    const latestConsent = await this.account.findConsent(HOCKEY_ASSOCIATION, userAccountId);
    if (!latestConsent) return false;

    const newConsent = { ...latestConsent, ...change };
    const savedConsent = await this.account.recordConsent(HOCKEY_ASSOCIATION, newConsent, userAccountId);
    return !!savedConsent;
  }

  /** Changes settings on this page. A value of undefined restores the saved one. */
  private changeUnsavedSettings(changes: { [Name in keyof Settings]?: Settings[Name] | undefined }): void {
    const entries = Object.entries({ ...this.unsavedSettings(), ...changes });
    const definedEntries = entries.filter(([, value]) => value !== undefined);
    this.unsavedSettings.set(Object.fromEntries(definedEntries));
  }

  /** Returns the signed-in person with their data as a member of the club. Loads this data if it is missing. */
  private async loadMember(forceReload = false): Promise<CurrentUser> {
    // Right after the start, the club may not be loaded yet.
    if (!this.user().address) {
      await firstDefinedValue(this.account.member);
    }
    const isClubDataMissing = !this.user().address;
    if (isClubDataMissing || forceReload) {
      const contact = await this.reloadOwnContact();
      if (contact) {
        this.account.updateContactIsMe(contact);
      }
    }
    return this.account.getCurrentUser();
  }
}
