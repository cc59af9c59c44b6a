import { Location } from '@angular/common';
import { effect, inject, Service, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { readDraft, storeDraft } from '@app/session/data/drafts';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { parsePhone, type PhoneValue } from '@app/shared/data/phone-value';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { firstDefinedValue } from '@common/loadable';
import { wait } from '@common/wait';
import type { Branding } from '@common/wire/club';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { CodeProof, NewClubAnswer } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, of, timeout } from 'rxjs';
import { isCodeProof, noBackdropDismiss, type NotValid, validateSms } from '../sign-up.screens';
import { removeStoredCampaign, storedCampaign } from './campaign';
import { MobileSignInService, type SentPhoneCode } from './mobile-sign-in.service';
import { DRAFT_KEY, NewClubDetails } from './new-club-details';
import { NewClubLook } from './new-club-look';
import { NewClubSetupService, SetupStep } from './new-club-setup.service';
import { LOADING_TIMEOUT_MS, NewClubTeams, type NewTeam } from './new-club-teams';
import { NewClubService } from './new-club.service';
import { SqueezePageService } from './squeeze-page.service';

/** The steps for creating a club. From the step `Teams` on, the club exists on the server. */
export const SignUpStep = {
  Start: 0,
  Details: 1,
  GroupType: 2,
  Club: 3,
  Teams: 4,
  Invitation: 5,
  Colours: 6,
  Payments: 7,
} as const;

const OPENING_TIMEOUT_MS = 30_000;
const MAX_OPENING_ATTEMPTS = 3;

/** The storage key for the setup of a club that already exists on the server. It is kept after a reload, too. */
const SETUP_KEY = draftStorageKeys.newClubStep;

/** The step that the person has reached, and what they have typed. Some of it may not be saved on the server yet. */
interface StoredSetup {
  club: string;
  step: number;
  teams: NewTeam[];
  branding: Branding;
  palette: number;
  websiteDomain: string;
  twitter: string;
  instagram: string;
}

/** Creates a club, from the person's details to the finished setup. Each welcome page has its own instance. */
@Service({ autoProvided: false })
export class ClubCreation {
  private readonly alerts = inject(AlertsService);
  private readonly analytics = inject(AnalyticsService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly folders = inject(ClubFolderService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly location = inject(Location);
  private readonly mobileSignIn = inject(MobileSignInService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly clubSetup = inject(NewClubSetupService);
  private readonly newClubs = inject(NewClubService);
  private readonly platform = inject(PlatformService);
  private readonly resolution = inject(ResolutionService);
  private readonly account = inject(UserAccountService);
  private readonly squeezePages = inject(SqueezePageService);
  private readonly toasts = inject(ToastService);

  readonly details = new NewClubDetails();
  readonly teams = new NewClubTeams();
  readonly look = new NewClubLook();

  readonly signUpStep = signal<number>(SignUpStep.Start);
  /** The step at which the person has started or resumed. They can't go back any further. */
  readonly startStep = signal<number>(SignUpStep.Start);

  /** The campaign whose link the person has followed, perhaps in another tab. */
  campaign = storedCampaign();
  /** Returns whether the person wants to stay signed in. The component with this choice sets this function. */
  wantsToStaySignedIn: () => boolean = () => true;

  /** True if the person has an account but no club. Then the form also offers to join an existing club. */
  readonly isInNoClub = signal(false);

  /** The field that the server has refused. The error is shown beside it. */
  readonly refusedField = signal<NewClubAnswer['errorField']>(undefined);

  /** True if the person has copied or shared the link for members. */
  readonly clickedShare = signal(false);

  readonly currentClub = signal<ClubRecord | undefined>(undefined);
  private founder?: CurrentUser;
  private smsWasSent = false;

  /** Opens another step. If `isSaving` is true, this step is saved first. */
  readonly stepChange = new Task(async (nextStep: number, isSaving: boolean) => {
    this.refusedField.set(undefined);
    if (isSaving && this.signUpStep() === SignUpStep.Club) {
      // This also opens the next step, once the founder has proven who they are.
      await this.createClub();
      return;
    }

    if (isSaving) {
      const isSaved = await this.saveCurrentStep(nextStep);
      if (!isSaved) return;
    }
    this.signUpStep.set(nextStep);
  });

  constructor() {
    effect(() => this.storeDraft());
    effect(() => this.storeSetup());
  }

  async saveAndOpenStep(nextStep: number): Promise<void> {
    await this.stepChange.run(nextStep, true);
  }

  /** Opens another step without saving this one. */
  async openStep(nextStep: number): Promise<void> {
    await this.stepChange.run(nextStep, false);
  }

  private storeDraft(): void {
    const step = this.signUpStep();
    if (step === SignUpStep.Start) return;

    if (step < SignUpStep.Teams) {
      storeDraft(DRAFT_KEY, this.details.createDraft(step));
    }
    // The draft is kept until the club is open. After a reload, the same request can then be sent again.
    else if (this.currentClub()) {
      sessionStorage.removeItem(DRAFT_KEY);
    }
  }

  private storeSetup(): void {
    const setup: StoredSetup = {
      club: this.currentClub()?.club ?? '',
      step: this.signUpStep(),
      teams: this.teams.listTeam(),
      branding: this.look.branding(),
      palette: this.look.brandingUpdated() ? this.look.selectedPalette() : -1,
      websiteDomain: this.look.websiteDomain(),
      twitter: this.look.twitter(),
      instagram: this.look.instagram(),
    };
    if (setup.club && setup.step >= SignUpStep.Teams) {
      storeDraft(SETUP_KEY, setup);
    }
  }

  /** Continues where the person left off, with what they have typed on this device or with an unfinished club. */
  async resume(): Promise<void> {
    const founder = this.account.pendingUser ?? (await this.waitForSignedInUser());
    this.founder = founder;
    if (!founder) return;

    const hasClub = () => this.account.clubService.getClubs().length > 0;
    this.isInNoClub.set(!hasClub());
    this.details.fillInEmptyDetails(founder);
    const storedSetup = readDraft<StoredSetup>(SETUP_KEY);
    if (storedSetup) {
      await this.waitUntilClubIsOpen(storedSetup.club);
    }
    const pendingStep = hasClub() ? await this.clubSetup.pendingStep() : undefined;
    if (pendingStep === undefined) {
      this.signUpStep.set(this.details.storedDraft?.step || SignUpStep.Details);
    } else {
      await this.continueSetup(pendingStep, storedSetup);
    }
  }

  /** Waits a few seconds until this club is open. After a reload, a new club may not be on the device yet. */
  private waitUntilClubIsOpen(clubCode: string): Promise<ClubRecord | undefined> {
    return firstValueFrom(
      this.account.clubService.currentClub.pipe(
        filter(({ club }) => club === clubCode),
        timeout({ first: LOADING_TIMEOUT_MS, with: () => of(undefined) }),
      ),
    );
  }

  /** Opens the step at which the person left the setup of an unfinished club. */
  private async continueSetup(pendingStep: number, storedSetup: StoredSetup | undefined): Promise<void> {
    const wantsToContinue = await this.checkStepClubAttribute(pendingStep);
    if (!wantsToContinue) return;

    const club = this.currentClub();
    let step = await this.firstStepToShow(pendingStep, club);
    if (storedSetup && storedSetup.club === club?.club) {
      this.restoreTypedValues(storedSetup);
      step = Math.max(step, storedSetup.step);
    }
    this.startStep.set(step);
    this.signUpStep.set(step);
  }

  // ---- Continuing with an unfinished club ----

  /**
   * Finds the unfinished clubs at this step, and asks which one to continue if there are several. Returns false if the
   * person doesn't want to continue.
   */
  private async checkStepClubAttribute(step: number): Promise<boolean> {
    const { clubService } = this.account;
    const clubsAtStep = await this.clubSetup.checkStepClubAttribute(step);
    const idsAtStep = clubsAtStep.map(({ dravoVoucherId }) => dravoVoucherId);
    // The person may have left some of these clubs, or they were deleted.
    const unfinishedClubs = clubService
      .getClubs()
      .filter(({ dravoVoucherId }) => idsAtStep.includes(dravoVoucherId));
    if (unfinishedClubs.length > 1) {
      const isChosen = await this.askWhichClubToFinish(unfinishedClubs);
      if (!isChosen) return false;
    }

    const club = clubService.getCurrentClub();
    this.currentClub.set(club);
    this.useSettingsOfClub(club);
    void this.toasts.presentToast(this.language.text('createClub.setupOf', { club: club.title }));
    return true;
  }

  /** Opens the club that the person chooses. Returns false if they choose to leave the setup. */
  private async askWhichClubToFinish(unfinishedClubs: ClubRecord[]): Promise<boolean> {
    const buttonTexts: Record<string, string> = {};
    for (const { club, title } of unfinishedClubs) {
      buttonTexts[club] = title;
    }
    buttonTexts['cancel'] = 'signUp.exitSetup';
    const chosenCode = await this.alerts.ask<string>(
      'signUp.severalClubs',
      'signUp.severalClubsHelp',
      buttonTexts,
      { backdropDismiss: false },
    );
    const chosenClub = unfinishedClubs.find(({ club }) => club === chosenCode);
    if (chosenClub) {
      this.account.clubService.changeClub(chosenClub.addressBookId);
      return true;
    }

    await this.leaveSetup(unfinishedClubs);
    return false;
  }

  /** Opens a club whose setup is finished. If the person has none, signs them out. */
  private async leaveSetup(unfinishedClubs: ClubRecord[]): Promise<void> {
    // Compare the codes and not the objects, because the clubs may have been loaded again.
    const unfinishedCodes = unfinishedClubs.map(({ club }) => club);
    const allClubs = this.account.clubService.getClubs();
    const finishedClub = allClubs.find(({ club }) => !unfinishedCodes.includes(club));
    if (finishedClub) {
      await this.account.setCurrentClubByCode(finishedClub.club);
      await this.navigation.navigateRoot('/app/dashboard');
    } else {
      await this.account.logout(true);
      await this.navigation.navigateRoot('/welcome');
    }
  }

  /** Fills in the settings that the club already has. */
  private useSettingsOfClub(club: ClubRecord): void {
    this.look.useSettingsOfClub(club);
    this.hasWaitingRoom.set(club.registrationSettings?.waitingRoom ?? true);
  }

  private restoreTypedValues(setup: StoredSetup): void {
    this.teams.listTeam.set(setup.teams);
    const hasChosenColours = setup.palette >= 0;
    if (hasChosenColours) {
      this.look.setColours(setup.branding, setup.palette);
    }
    this.look.websiteDomain.set(setup.websiteDomain);
    this.look.twitter.set(setup.twitter);
    this.look.instagram.set(setup.instagram);
  }

  private async firstStepToShow(pendingStep: number, club: ClubRecord | undefined): Promise<number> {
    if (pendingStep === SetupStep.Customise) return SignUpStep.Colours;

    const hasTeams = await this.teams.hasTeams(club);
    return hasTeams ? SignUpStep.Invitation : SignUpStep.Teams;
  }

  private waitForSignedInUser(): Promise<CurrentUser | undefined> {
    return firstValueFrom(
      this.account.currentUser.pipe(
        filter(({ userAccountId }) => !!userAccountId),
        timeout({ first: LOADING_TIMEOUT_MS, with: () => of(undefined) }),
      ),
    );
  }

  /** Saves what the person has entered in this step. Returns false if this fails. */
  private async saveCurrentStep(nextStep: number): Promise<boolean> {
    const step = this.signUpStep();
    if (step === SignUpStep.Teams) return this.teams.saveTeams(this.currentClub()?.sportCodeId ?? 0);
    if (step === SignUpStep.Colours && nextStep === SignUpStep.Payments) return this.saveBranding();
    return true;
  }

  private async saveBranding(): Promise<boolean> {
    const club = this.currentClub();
    if (!club) return false;

    return this.saveClub(club, this.look.createChanges(club));
  }

  private async createClub(): Promise<void> {
    const answer = await this.loader.withLoader(() => this.requestNewClub());
    const { newClubBean, errorField, errorMessage, info } = answer;
    if (!newClubBean) {
      this.refusedField.set(errorField);
      if (errorField) {
        this.signUpStep.set(SignUpStep.Details);
      }
      throw new RequestError(errorMessage || info || this.language.text('signUp.noAnswer'));
    }

    const clubCode = newClubBean.club;
    const founder = this.founderWithAccount(answer);
    this.founder = founder;
    this.account.setLastClub(clubCode);
    await this.verifyFounder(founder, clubCode, answer);
    if (errorMessage && this.smsWasSent) {
      await this.alerts.showMessage('validate.SMSalreadySent', 'validate.SMSalreadySentMessageNoTime');
      await this.smsSent(clubCode);
    }
  }

  /** Continues with the setup of the new club. If the founder's phone number isn't verified, asks for a code first. */
  private async verifyFounder(founder: CurrentUser, clubCode: string, answer: NewClubAnswer): Promise<void> {
    const { activationCode, previousCodeRequest } = answer;
    const [mobile] = founder.mobiles;
    if (activationCode) {
      const message = `Your Brivel Activation Code is ${activationCode.activationCode}`;
      void this.toasts.presentToastWithOptions(message, 'Demo User');
      await this.smsSent(clubCode);
    } else if (mobile?.mobileVerified) {
      const isSignedIn = !!this.account.getCurrentUser().userAccountId;
      if (!isSignedIn) {
        await this.signInFounder(founder, clubCode, { rememberMe: true });
      }
      await this.clubCreated(clubCode);
    } else if (previousCodeRequest) {
      await this.explainPreviousCode(previousCodeRequest);
      await this.smsSent(clubCode);
    } else {
      await this.sendCodeToFounder(founder, clubCode);
    }
  }

  private async explainPreviousCode(sentAt: number): Promise<void> {
    const displayNumber = this.contactUtils.notFutureDate(sentAt);
    const message = this.language.text('validate.EmailalreadySentMessage', { displayNumber });
    await this.alerts.showMessage('validate.EmailalreadySent', message);
  }

  private async sendCodeToFounder({ mobiles, userHash }: CurrentUser, clubCode: string): Promise<void> {
    const [mobile] = mobiles;
    const phoneNumber = mobile?.e164Number ?? mobile?.number ?? '';
    const sentCode = await this.mobileSignIn.requestCode(phoneNumber, undefined, userHash);
    if (sentCode) {
      await this.smsSent(clubCode, sentCode);
    } else {
      await this.stopWithoutVerification(clubCode);
    }
  }

  private async requestNewClub(): Promise<NewClubAnswer> {
    const newClub = this.details.newClubObj(this.founder);
    const similarClubCodes = this.details.clubData().map(({ club }) => club);
    const { titles, others } = this.details.unansweredRequests();
    // This is stored before the request, because the page may be reloaded before the answer arrives.
    this.details.unansweredRequests.set({
      titles: [...titles, newClub.title],
      others: [...others, ...similarClubCodes],
    });
    try {
      return await this.newClubs.create(newClub, this.founder);
    } catch {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
  }

  /** The founder with their new account. Their phone number isn't verified yet. */
  private founderWithAccount({ newClubBean, userHash }: NewClubAnswer): CurrentUser {
    const typedNumber = this.details.mobile()?.e164Number ?? '';
    const knownMobile = this.founder?.mobiles.find(
      ({ e164Number, number }) => (e164Number ?? number) === typedNumber,
    );
    const newMobile = { number: typedNumber, e164Number: typedNumber, mobileVerified: false };
    return {
      ...(this.founder ?? this.account.getCurrentUser()),
      userAccountId: newClubBean?.currentUserAccountId ?? 0,
      userHash: userHash ?? this.founder?.userHash ?? '',
      mobiles: [knownMobile ?? newMobile],
    };
  }

  private async signInFounder(
    { userAccountId, userHash }: Pick<CurrentUser, 'userAccountId' | 'userHash'>,
    lastClubCode: string,
    options: { rememberMe: boolean },
  ): Promise<void> {
    const loginDetails = { userAccountId, userHash, lastClubCode, noPushTokens: false };
    await this.account.loginOnThisPage(loginDetails, options);
  }

  /** Asks for the code that was sent to the founder's phone, and signs them in. */
  private async smsSent(clubCode: string, sentCode: Partial<SentPhoneCode> = {}): Promise<void> {
    this.smsWasSent = true;
    const [mobile] = this.founder?.mobiles ?? [];
    const phoneNumber = mobile?.e164Number ?? mobile?.number ?? '';
    const result = await this.askForPhoneCode(phoneNumber, sentCode);
    if (isCodeProof(result)) {
      await this.signInFounder(result, clubCode, { rememberMe: this.wantsToStaySignedIn() });
      this.founder = (await this.waitForSignedInUser()) ?? this.founder;
      await this.clubCreated(clubCode);
    } else if (result?.mistyped) {
      await this.correctPhoneNumber(phoneNumber, clubCode, sentCode);
    } else {
      await this.stopWithoutVerification(clubCode);
    }
  }

  private askForPhoneCode(
    phoneNumber: string,
    { action, clientShouldSMS = false, codeLength }: Partial<SentPhoneCode>,
  ): Promise<CodeProof | NotValid | undefined> {
    const inputs = {
      numberObj: phoneNumber,
      clientShouldSMS,
      codeLength,
      showBack: false,
      email: action === 'sentEmail',
      mayCorrect: true,
      ...(this.founder && { credential: this.founder.userHash }),
    };
    return this.modals.open(validateSms, inputs, noBackdropDismiss);
  }

  /** Creates the club with another phone number. If the person cancels, asks for the first code again. */
  private async correctPhoneNumber(
    previousNumber: string,
    clubCode: string,
    sentCode: Partial<SentPhoneCode>,
  ): Promise<void> {
    const correctNumber = await this.askForCorrectNumber(previousNumber);
    if (correctNumber) {
      this.details.mobile.set(correctNumber);
      await this.createClub();
    } else {
      await this.smsSent(clubCode, sentCode);
    }
  }

  private async askForCorrectNumber(previousNumber: string): Promise<PhoneValue | undefined> {
    const countryCode = this.details.mobile()?.countryCode ?? '';
    let correctNumber: PhoneValue | undefined;
    /** The alert stays open if this returns false. */
    const acceptNumber = ({ number }: { number: string }): boolean => {
      correctNumber = parsePhone(number, countryCode);
      return !!correctNumber;
    };
    const alert = await this.alerts.create({
      header: 'signUp.sms.yourNumber',
      backdropDismiss: false,
      inputs: [{ name: 'number', type: 'tel', value: previousNumber, attributes: { autocomplete: 'tel' } }],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'signUp.code.sendAgain', role: 'go', handler: acceptNumber },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    const isConfirmed = role === 'go';
    return isConfirmed ? correctNumber : undefined;
  }

  /**
   * Stops the sign-up if the phone number can't be verified. The club exists already, so people who are signed in can
   * finish it in the app.
   */
  private async stopWithoutVerification(clubCode: string): Promise<void> {
    this.details.uuid = crypto.randomUUID();
    sessionStorage.removeItem(DRAFT_KEY);
    void this.toasts.presentToast('signUp.mobileError');
    const { userAccountId } = this.account.getCurrentUser();
    if (!userAccountId) {
      await this.navigation.navigateRoot(this.platform.isNative ? '/welcome/app' : '/welcome');
      return;
    }

    const club = await this.switchToNewClub(clubCode);
    if (club) {
      this.clubSetup.setAttribute(SetupStep.Teams, club, userAccountId);
    }
    await this.navigation.navigateRoot('/app/dashboard');
  }

  /** Opens the new club, and continues with its setup. */
  private async clubCreated(clubCode: string): Promise<void> {
    this.details.uuid = crypto.randomUUID();
    this.details.unansweredRequests.set({ titles: [], others: [] });
    const { freeFolderCode, referrer } = this.campaign;
    if (!freeFolderCode) {
      this.signUpStep.set(SignUpStep.Teams);
    }
    const club = await this.loader.withLoader(() => this.switchToNewClub(clubCode), OPENING_TIMEOUT_MS);
    if (!club) {
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    this.currentClub.set(club);
    const founder = this.account.getCurrentUser();
    this.founder = founder;
    if (referrer) {
      void this.account.updateClubWS({ info: referrer }, clubCode, 'nowhere');
    }
    if (freeFolderCode) {
      this.addFreeDrills(freeFolderCode, club, founder.userAccountId);
      this.clubSetup.setAttribute(SetupStep.Customise, club, founder.userAccountId);
      this.signUpStep.set(SignUpStep.Colours);
    } else {
      this.clubSetup.setAttribute(SetupStep.Teams, club, founder.userAccountId);
      await this.skipTeamsOfSingleTeamClub();
    }
    this.analytics.trackPageView(this.platform.isNative ? '/clubCreatedinApp' : '/clubCreated/Desktop');
    this.analytics.fireLogEvent(this.platform.isNative ? 'clubCreatedinApp' : 'clubCreatedDesktop');
  }

  /** Gives the club the free drills that the person was promised when they followed a link to this page. */
  private addFreeDrills(freeFolderCode: string, club: ClubRecord, userAccountId: number): void {
    this.folders.setGotFoldersAttribute(freeFolderCode, club, userAccountId);
    const drillPack = this.folders.getFreeFolderInfo(freeFolderCode);
    if (drillPack) {
      this.folders.setFolderCodeId(drillPack.sportCodeId);
    }
  }

  /**
   * Makes the new club the current one. Returns undefined if it still isn't among the person's clubs after several
   * attempts.
   */
  private async switchToNewClub(clubCode: string): Promise<ClubRecord | undefined> {
    const { clubService } = this.account;
    let failedAttempts = 0;
    while (failedAttempts < MAX_OPENING_ATTEMPTS) {
      const currentClub = clubService.getCurrentClub();
      const isNewClubOpen = currentClub.club === clubCode && !!currentClub.dravoVoucherId;
      if (isNewClubOpen) return currentClub;

      const newClub = clubService.getClubs().find(({ club }) => club === clubCode);
      if (newClub) {
        clubService.changeClub(newClub.addressBookId);
      } else {
        failedAttempts++;
        await this.account.getFreshUserDetails().catch(() => undefined);
        await wait(1000);
      }
    }
    return undefined;
  }

  /** Skips the step for teams if the club consists of only one. */
  private async skipTeamsOfSingleTeamClub(): Promise<void> {
    this.labels.getLatestContactLabels();
    await firstDefinedValue(this.labels.currentContactLabels);
    if (!this.currentClub()?.singleTeam) return;

    this.location.replaceState('/welcome/createdTeams');
    this.startStep.set(SignUpStep.Invitation);
    this.signUpStep.set(SignUpStep.Invitation);
  }

  /** Saves changes to the new club. Returns false if this fails. The person has then already seen an error message. */
  private async saveClub({ club }: ClubRecord, changes: Partial<ClubRecord>): Promise<boolean> {
    const savedClub = await this.account.updateClubWS(changes, club, 'below');
    if (typeof savedClub === 'string') return false;

    this.currentClub.set(savedClub);
    return true;
  }

  /**
   * Postpones the choice of the club's colours. If the club is still grey, it gets the colours of the preview. The
   * website and the names on social networks are saved if the person has typed them.
   */
  async customiseLater(): Promise<void> {
    const club = this.currentClub();
    if (!club) return;

    const changes = this.look.createChangesWithoutChoice(club);
    const hasChanges = Object.keys(changes).length > 0;
    if (hasChanges) {
      await this.saveClub(club, changes);
    }
  }

  // ---- Last step ----

  /** True once the person has opened the setup of card payments. The button to postpone it is then no longer needed. */
  readonly stripeContinue = signal(false);

  async connectStripe(): Promise<void> {
    this.stripeContinue.set(true);
    const cssClass = this.resolution.isMobileResolution ? 'swipeToClose' : 'show-stripe-modal';
    const { newStripeSetup } = await import('@app/payments/accounts/accounts.screens');
    const result = await this.modals.open(newStripeSetup, { onBoarding: true, inModal: true }, { cssClass });
    if (result?.accountCreated) {
      await this.finish();
    }
  }

  readonly hasWaitingRoom = signal(true);

  /** Changes whether new members have to wait until an administrator accepts them. */
  async saveWaitingRoomChange(hasWaitingRoom: boolean): Promise<void> {
    const club = this.currentClub();
    if (!club) return;

    const previousValue = this.hasWaitingRoom();
    this.hasWaitingRoom.set(hasWaitingRoom);
    const otherSettings = typeof club.registrationSettings === 'object' ? club.registrationSettings : {};
    const registrationSettings = { ...otherSettings, waitingRoom: hasWaitingRoom };
    const isSaved = await this.saveClub(club, { registrationSettings });
    if (!isSaved) {
      this.hasWaitingRoom.set(previousValue);
    }
  }

  async finish(): Promise<void> {
    sessionStorage.removeItem(SETUP_KEY);
    const club = this.currentClub();
    const founder = this.founder ?? this.account.getCurrentUser();
    if (club) {
      this.clubSetup.setAttribute(SetupStep.Finished, club, founder.userAccountId);
    }
    const { sqpTypeRef } = this.campaign;
    if (club && sqpTypeRef) {
      this.squeezePages.recordSqpSignUp(sqpTypeRef, club, founder.userAccountId);
    }
    removeStoredCampaign();
    const [mobile] = founder.mobiles;
    if (this.platform.isNative && mobile && !mobile.mobileVerified) {
      await this.doSMSValidation(mobile.number);
    }
    await this.navigation.navigateRoot('/app/dashboard');
  }

  private async doSMSValidation(phoneNumber: string): Promise<void> {
    const sentCode = await this.mobileSignIn.requestCode(phoneNumber).catch(() => undefined);
    if (!sentCode) return;

    const { action, clientShouldSMS, codeLength } = sentCode;
    const inputs = {
      numberObj: phoneNumber,
      clientShouldSMS,
      codeLength,
      showBack: true,
      email: action === 'sentEmail',
    };
    await this.modals.open(validateSms, inputs, noBackdropDismiss);
  }
}
