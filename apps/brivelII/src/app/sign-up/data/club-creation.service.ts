import { Location } from '@angular/common';
import { computed, effect, inject, Injectable, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { newStripeSetup } from '@app/payments/accounts/accounts.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { parsePhone, type PhoneValue } from '@app/shared/data/phone-value';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { brandPresets, isStockImage } from '@common/branding';
import { countries, countryByCode } from '@common/countries';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import { wait, withTimeout } from '@common/wait';
import type { Branding } from '@common/wire/club';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { FoundClub, NewClub, NewClubAnswer } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { catchError, filter, firstValueFrom, of, switchMap, timeout, timer } from 'rxjs';
import { noBackdropDismiss, validateSms } from '../sign-up.screens';
import { removeStoredCampaign, storedCampaign } from './campaign';
import { ClubSearchService } from './club-search.service';
import { MobileSignInService, type SentPhoneCode } from './mobile-sign-in.service';
import {
  allSports,
  appPalette,
  buildShortCode,
  doMissingSlideStuff,
  schoolCode,
  type Sport,
  standardLogoForColour,
  timezoneOfNewClub,
} from './new-club';
import { NewClubSetupService, SetupStep } from './new-club-setup.service';
import { NewClubService } from './new-club.service';
import { SqueezePageService } from './squeeze-page.service';

export type GroupType = 'Club' | 'Team' | 'School';

/** The minimum length of a club's name. Shorter names are hard to distinguish among thousands of clubs. */
export const MIN_NAME_LENGTH = 5;
/**
 * The storage key for what the person types before the club exists. It is kept after a reload, until the tab is closed.
 */
const draftKey = draftStorageKeys.newClub;
interface Draft {
  /**
   * The id of the request. The server creates only one club for it, even if it is sent again with a corrected phone
   * number.
   */
  uuid: string;
  step: number;
  firstName: string;
  lastName: string;
  email: string;
  mobile: PhoneValue | null;
  countryId: number;
  choseCountry?: boolean;
  groupType: GroupType | '';
  clubName: string;
  sportCodeId: number;
  unanswered?: Unanswered;
}

/** Requests to create a club that got no answer. The server may have created the club anyway. */
interface Unanswered {
  titles: string[];
  /** The codes of clubs that already had a similar name before the requests. */
  others: string[];
}

/** The storage key for the progress with a club that already exists. */
const leftKey = draftStorageKeys.newClubStep;
interface Left {
  club: string;
  step: number;
  /** These fields may not be saved on the server yet. */
  teams: NewTeam[];
  branding: Branding;
  palette: number;
  websiteDomain: string;
  twitter: string;
  instagram: string;
}

/** A team in the form. `made` is the name that it already has on the server. */
interface NewTeam {
  teamName: string;
  contactLabelId?: number;
  made?: string;
}

/** Creates a club, from the person's details to the finished setup. Each welcome page has its own instance. */
@Injectable()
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
  private readonly clubSearch = inject(ClubSearchService);
  private readonly account = inject(UserAccountService);
  private readonly squeezePages = inject(SqueezePageService);
  private readonly toasts = inject(ToastService);

  private readonly storedDraft = read<Draft>(draftKey);
  private uuid = this.storedDraft?.uuid ?? crypto.randomUUID();

  readonly signUpStep = signal(0);
  /** The step at which the person has started or resumed. They can't go back any further. */
  readonly startStep = signal(0);

  /** The campaign whose link the person has followed, perhaps in another tab. */
  campaign = storedCampaign();
  /** Returns whether the person wants to stay signed in. It is set by the component that uses this class. */
  wantsToStaySignedIn: () => boolean = () => true;

  readonly firstName = signal(this.storedDraft?.firstName ?? '');
  readonly lastName = signal(this.storedDraft?.lastName ?? '');
  readonly email = signal(this.storedDraft?.email ?? '');
  readonly mobile = signal<PhoneValue | null>(this.storedDraft?.mobile ?? null);
  readonly countryId = signal(this.storedDraft?.countryId ?? 0);
  private readonly choseCountry = signal(!!this.storedDraft?.choseCountry);

  /** True if the person has an account but no club. They may want to join one, or were removed from theirs. */
  readonly isInNoClub = signal(false);

  /** The field that the server has refused. The error is shown beside it. */
  readonly refusedField = signal<NewClubAnswer['errorField']>(undefined);

  readonly selectedGroupType = signal<GroupType | ''>(this.storedDraft?.groupType ?? '');

  readonly clubName = signal(this.storedDraft?.clubName ?? '');
  readonly selectedSports = signal<Sport | undefined>(
    allSports.find(({ sportCodeId }) => sportCodeId === this.storedDraft?.sportCodeId),
  );
  private readonly unansweredRequests = signal<Unanswered>(
    this.storedDraft?.unanswered ?? { titles: [], others: [] },
  );
  private readonly similarClubs = toSignal(
    toObservable(this.clubName).pipe(
      switchMap((name) =>
        name.trim().length < MIN_NAME_LENGTH
          ? of([])
          : timer(400).pipe(
              switchMap(() => this.clubSearch.findByName(name.trim())),
              catchError(() => of([])),
            ),
      ),
    ),
    { initialValue: [] as FoundClub[] },
  );
  /**
   * Existing clubs with a similar name, which the person could join instead. The club that they are just creating is
   * left out.
   */
  readonly clubData = computed(() => {
    const { titles, others } = this.unansweredRequests();
    const isOwn = ({ club, title }: FoundClub) => titles.includes(title) && !others.includes(club);
    return this.similarClubs()
      .filter((club) => !isOwn(club))
      .slice(0, 20);
  });

  readonly listTeam = signal<NewTeam[]>([{ teamName: '' }]);
  readonly anyTeamLessThan5 = computed(() =>
    this.listTeam().some(({ teamName }) => !!teamName.trim() && teamName.trim().length < MIN_NAME_LENGTH),
  );

  /** Two teams with the same name would confuse new members. */
  readonly hasDuplicateTeam = computed(() => {
    const names = this.listTeam().flatMap(({ teamName }) => teamName.trim().toLowerCase() || []);
    return new Set(names).size < names.length;
  });

  /** True if the person has copied or shared the link for members. */
  readonly clickedShare = signal(false);

  readonly currentClub = signal<ClubRecord | undefined>(undefined);
  private founder?: CurrentUser;
  private smsWasSent = false;

  /** Saves the current step if necessary, and opens the next one. */
  readonly stepChange = new Task(async (step: number, save: boolean) => {
    this.refusedField.set(undefined);
    if (save && !(await this.saveCurrentStep(step))) return;
    this.signUpStep.set(step);
  });

  constructor() {
    effect(() => {
      const draft: Draft = {
        uuid: this.uuid,
        step: this.signUpStep(),
        firstName: this.firstName(),
        lastName: this.lastName(),
        email: this.email(),
        mobile: this.mobile(),
        countryId: this.countryId(),
        choseCountry: this.choseCountry(),
        groupType: this.selectedGroupType(),
        clubName: this.clubName(),
        sportCodeId: this.selectedSports()?.sportCodeId ?? 0,
        unanswered: this.unansweredRequests(),
      };
      if (draft.step > 0 && draft.step < 4) {
        sessionStorage.setItem(draftKey, JSON.stringify(draft));
      }
      // The draft is kept until the club is open. After a reload, the same request can then be sent again.
      else if (draft.step && this.currentClub()) {
        sessionStorage.removeItem(draftKey);
      }
    });
    effect(() => {
      const left: Left = {
        club: this.currentClub()?.club ?? '',
        step: this.signUpStep(),
        teams: this.listTeam(),
        branding: this.branding(),
        palette: this.brandingUpdated() ? this.selectedPalette() : -1,
        websiteDomain: this.websiteDomain(),
        twitter: this.twitter(),
        instagram: this.instagram(),
      };
      if (left.club && left.step > 3) {
        sessionStorage.setItem(leftKey, JSON.stringify(left));
      }
    });
  }

  /** Continues where the person left off, with what they have typed on this device or with an unfinished club. */
  async resume(): Promise<void> {
    this.founder = this.account.pendingUser ?? (await this.waitForSignedInUser());
    if (!this.founder) return;

    this.isInNoClub.set(!this.account.clubService.getClubs().length);
    this.firstName.update((name) => name || (this.founder?.firstName ?? ''));
    this.lastName.update((name) => name || (this.founder?.lastName ?? ''));
    this.email.update((email) => email || (this.founder?.email ?? ''));
    const left = read<Left>(leftKey);
    if (left) {
      await this.waitUntilClubIsOpen(left.club);
    }
    const pending = this.account.clubService.getClubs().length
      ? await this.clubSetup.pendingStep()
      : undefined;
    if (pending === undefined) {
      this.signUpStep.set(this.storedDraft?.step || 1);
      return;
    }
    if (!(await this.checkStepClubAttribute(pending))) return;

    const club = this.currentClub();
    const first = await this.firstStepToShow(pending, club);
    const isLeft = !!left && left.club === club?.club;
    if (isLeft) {
      this.restoreProgress(left);
    }
    const step = isLeft ? Math.max(first, left.step) : first;
    this.startStep.set(step);
    this.signUpStep.set(step);
  }

  private restoreProgress({ teams, branding, palette, websiteDomain, twitter, instagram }: Left): void {
    this.listTeam.set(teams);
    if (palette >= 0) {
      this.setColours(branding, palette);
    }
    this.websiteDomain.set(websiteDomain);
    this.twitter.set(twitter);
    this.instagram.set(instagram);
  }

  private async firstStepToShow(pending: number, club: ClubRecord | undefined): Promise<number> {
    if (pending === SetupStep.Customise) return 6;
    return (await this.hasTeams(club)) ? 5 : 4;
  }

  /** Whether the club already has teams, so that this step can be skipped. */
  private async hasTeams(club: ClubRecord | undefined): Promise<boolean> {
    if (club?.singleTeam) return true;
    // The teams may have been created on another device in the meantime.
    await withTimeout(this.labels.refreshLabels(), 3000);
    const known = this.labels.currentContactLabels.pipe(timeout({ first: 3000, with: () => of([]) }));
    const labels = await firstDefinedValue(known);
    return labels.some((label) => label.displayTeam && isLive(label));
  }

  /** Waits up to three seconds until this club is open. After a reload, a new club may not be on the device yet. */
  private waitUntilClubIsOpen(code: string): Promise<unknown> {
    return firstValueFrom(
      this.account.clubService.currentClub.pipe(
        filter(({ club }) => club === code),
        timeout({ first: 3000, with: () => of(undefined) }),
      ),
    );
  }

  private waitForSignedInUser(): Promise<CurrentUser | undefined> {
    return firstValueFrom(
      this.account.currentUser.pipe(
        filter(({ userAccountId }) => !!userAccountId),
        timeout({ first: 3000, with: () => of(undefined) }),
      ),
    );
  }

  private async saveCurrentStep(step: number): Promise<boolean> {
    switch (this.signUpStep()) {
      case 3:
        await this.createClub();
        return false;
      case 4:
        return this.saveTeams();
      case 6:
        return step !== 7 || this.saveBranding();
      default:
        return true;
    }
  }

  private async createClub(): Promise<void> {
    const answer = await this.loader.withLoader(() => this.requestNewClub());
    const { newClubBean, activationCode, previousCodeRequest, errorMessage } = answer;
    if (!newClubBean) {
      this.refusedField.set(answer.errorField);
      if (answer.errorField) {
        this.signUpStep.set(1);
      }
      throw new RequestError(errorMessage || answer.info || this.language.text('signUp.noAnswer'));
    }

    const { club } = newClubBean;
    this.founder = this.founderWithAccount(answer);
    this.account.setLastClub(club);
    const [mobile] = this.founder.mobiles;
    if (activationCode) {
      const code = `Your Brivel Activation Code is ${activationCode.activationCode}`;
      void this.toasts.presentToastWithOptions(code, 'Demo User');
      await this.smsSent(club);
    } else if (mobile?.mobileVerified) {
      if (!this.account.getCurrentUser().userAccountId) {
        await this.signInFounder(this.founder, club, true);
      }
      await this.clubCreated(club);
    } else if (previousCodeRequest) {
      const displayNumber = this.contactUtils.notFutureDate(previousCodeRequest);
      await this.alerts.showMessage(
        'validate.EmailalreadySent',
        this.language.text('validate.EmailalreadySentMessage', { displayNumber }),
      );
      await this.smsSent(club);
    } else {
      const number = mobile?.e164Number ?? mobile?.number ?? '';
      const sent = await this.mobileSignIn.requestCode(number, undefined, this.founder.userHash);
      if (sent) {
        await this.smsSent(club, sent);
      } else {
        await this.stopWithoutVerification(club);
      }
    }
    if (errorMessage && this.smsWasSent) {
      await this.alerts.showMessage('validate.SMSalreadySent', 'validate.SMSalreadySentMessageNoTime');
      await this.smsSent(club);
    }
  }

  private async requestNewClub(): Promise<NewClubAnswer> {
    const club = this.newClubObj();
    const others = this.clubData().map((other) => other.club);
    const before = this.unansweredRequests();
    // This is stored before the request, because the page may be reloaded before the answer arrives.
    this.unansweredRequests.set({
      titles: [...before.titles, club.title],
      others: [...before.others, ...others],
    });
    try {
      return await this.newClubs.create(club, this.founder);
    } catch {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
  }

  private newClubObj(): NewClub {
    const type = this.selectedGroupType();
    // A sport that was chosen earlier doesn't apply to a school.
    const sport = type === 'School' ? undefined : this.selectedSports();
    const sportCodeId = sport?.sportCodeId ?? schoolCode;
    const { branding, ...look } = doMissingSlideStuff(sportCodeId);
    const title = this.clubName().trim();
    const countryCode = countries.find(({ id }) => id === this.countryId())?.code ?? 'GB';
    return {
      ...look,
      timezone: timezoneOfNewClub(countryCode),
      uuid: this.uuid,
      branding: JSON.stringify(branding),
      club: buildShortCode(title),
      sportCodeId,
      title,
      singleTeam: type === 'Team',
      teamName: '',
      schoolVoucher: type === 'School' ? 'true' : '',
      firstName: this.firstName().trim(),
      lastName: this.lastName().trim(),
      email: this.email().trim(),
      countryId: this.countryId(),
      countryCode: countryCode.toLowerCase(),
      mobileNumber: this.mobile()?.e164Number ?? '',
      ...(this.founder && { userAccountId: this.founder.userAccountId }),
    };
  }

  /** The founder with their new account. Their phone number isn't verified yet. */
  private founderWithAccount({ newClubBean, userHash }: NewClubAnswer): CurrentUser {
    const number = this.mobile()?.e164Number ?? '';
    const known = this.founder?.mobiles.find((mobile) => (mobile.e164Number ?? mobile.number) === number);
    return {
      ...(this.founder ?? this.account.getCurrentUser()),
      userAccountId: newClubBean?.currentUserAccountId ?? 0,
      userHash: userHash ?? this.founder?.userHash ?? '',
      mobiles: [known ?? { number, e164Number: number, mobileVerified: false }],
    };
  }

  private async signInFounder(
    { userAccountId, userHash }: Pick<CurrentUser, 'userAccountId' | 'userHash'>,
    lastClubCode: string,
    remember: boolean,
  ): Promise<void> {
    const details = { userAccountId, userHash, lastClubCode, noPushTokens: false };
    await this.account.login(details, remember, false);
  }

  /** Asks for the code that was sent to the founder's phone, and signs them in. */
  private async smsSent(clubCode: string, sent: Partial<SentPhoneCode> = {}): Promise<void> {
    this.smsWasSent = true;
    const { action, clientShouldSMS = false, codeLength } = sent;
    const [mobile] = this.founder?.mobiles ?? [];
    const numberObj = mobile?.e164Number ?? mobile?.number ?? '';
    const proof = await this.modals.open(
      validateSms,
      {
        numberObj,
        clientShouldSMS,
        codeLength,
        showBack: false,
        email: action === 'sentEmail',
        mayCorrect: true,
        ...(this.founder && { credential: this.founder.userHash }),
      },
      noBackdropDismiss,
    );
    if (proof && 'result' in proof && proof.mistyped) {
      const corrected = await this.askForCorrectNumber(numberObj);
      if (!corrected) return this.smsSent(clubCode, sent);
      this.mobile.set(corrected);
      return this.createClub();
    }
    if (!proof || 'result' in proof) return this.stopWithoutVerification(clubCode);

    await this.signInFounder(proof, clubCode, this.wantsToStaySignedIn());
    this.founder = (await this.waitForSignedInUser()) ?? this.founder;
    await this.clubCreated(clubCode);
  }

  private async askForCorrectNumber(before: string): Promise<PhoneValue | undefined> {
    const country = this.mobile()?.countryCode ?? '';
    let read: PhoneValue | undefined;
    const alert = await this.alerts.create({
      header: 'signUp.sms.yourNumber',
      backdropDismiss: false,
      inputs: [{ name: 'number', type: 'tel', value: before, attributes: { autocomplete: 'tel' } }],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        {
          text: 'signUp.code.sendAgain',
          role: 'go',
          handler: ({ number }: { number: string }) => !!(read = parsePhone(number, country)),
        },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'go' ? read : undefined;
  }

  /**
   * Stops the sign-up if the phone number can't be verified. The club exists already, so people who are signed in can
   * finish it in the app.
   */
  private async stopWithoutVerification(clubCode: string): Promise<void> {
    this.uuid = crypto.randomUUID();
    sessionStorage.removeItem(draftKey);
    void this.toasts.presentToast('signUp.mobileError');
    const { userAccountId } = this.account.getCurrentUser();
    const club = userAccountId ? await this.switchToNewClub(clubCode) : undefined;
    if (club) {
      this.clubSetup.setAttribute(SetupStep.Teams, club, userAccountId);
    }
    const start = this.platform.isNative ? '/welcome/app' : '/welcome';
    await this.navigation.navigateRoot(userAccountId ? '/app/dashboard' : start);
  }

  /** Opens the new club, and continues with its setup. */
  private async clubCreated(clubCode: string): Promise<void> {
    this.uuid = crypto.randomUUID();
    this.unansweredRequests.set({ titles: [], others: [] });
    const { freeFolderCode, referrer } = this.campaign;
    if (!freeFolderCode) {
      this.signUpStep.set(4);
    }
    const club = await this.loader.withLoader(() => this.switchToNewClub(clubCode), 30_000);
    if (!club) {
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    this.currentClub.set(club);
    this.founder = this.account.getCurrentUser();
    const { userAccountId } = this.founder;
    if (referrer) {
      void this.account.updateClubWS({ info: referrer }, clubCode, 'nowhere');
    }
    if (freeFolderCode) {
      this.folders.setGotFoldersAttribute(freeFolderCode, club, userAccountId);
      const pack = this.folders.getFreeFolderInfo(freeFolderCode);
      if (pack) {
        this.folders.setFolderCodeId(pack.sportCodeId);
      }
      this.clubSetup.setAttribute(SetupStep.Customise, club, userAccountId);
      this.signUpStep.set(6);
    } else {
      this.clubSetup.setAttribute(SetupStep.Teams, club, userAccountId);
      await this.skipTeamsOfSingleTeamClub();
    }
    this.analytics.trackPageView(this.platform.isNative ? '/clubCreatedinApp' : '/clubCreated/Desktop');
    this.analytics.fireLogEvent(this.platform.isNative ? 'clubCreatedinApp' : 'clubCreatedDesktop');
  }

  /**
   * Makes the new club the current one. Returns undefined if it still isn't among the person's clubs after three
   * attempts.
   */
  private async switchToNewClub(clubCode: string): Promise<ClubRecord | undefined> {
    const clubs = this.account.clubService;
    for (let notFound = 0; notFound < 3;) {
      const current = clubs.getCurrentClub();
      if (current.club === clubCode && current.dravoVoucherId) return current;
      const known = clubs.getClubs().find(({ club }) => club === clubCode);
      if (known) {
        clubs.changeClub(known.addressBookId);
      } else {
        notFound++;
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
    this.startStep.set(5);
    this.signUpStep.set(5);
  }

  /**
   * Removes a team. If the person has returned to this step, the team may already exist on the server and is deleted
   * there, too.
   */
  async removeTeam(index: number): Promise<void> {
    const before = this.listTeam();
    const left = before.filter((_, at) => at !== index);
    this.listTeam.set(left.length ? left : [{ teamName: '' }]);
    const id = before[index]?.contactLabelId;
    if (id && (await this.labels.deleteContactLabel(id)) !== 'Success') {
      this.listTeam.set(before);
    }
  }

  private async saveTeams(): Promise<boolean> {
    for (const team of this.listTeam()) {
      const { contactLabelId, made } = team;
      const name = team.teamName.trim();
      if (name === (made ?? '')) continue;
      if (!name) {
        await this.removeTeam(this.listTeam().indexOf(team));
        continue;
      }
      const label = await this.labels.updateContactLabel({
        contactLabelId: contactLabelId ?? -1,
        name,
        parentContactLabelId: 0,
        displayTeam: true,
        displayRegistration: true,
        sportCodeId: this.currentClub()?.sportCodeId ?? 0,
      });
      if (!label) return false;
      const saved = { teamName: name, contactLabelId: label.contactLabelId, made: name };
      this.listTeam.update((teams) => teams.map((one) => (one === team ? saved : one)));
    }
    return true;
  }

  // ---- Colours and social networks ----

  readonly branding = signal<Branding>({});
  /** Where the colours come from: an index in `palette`, or a special number for the website or the shirt. */
  readonly selectedPalette = signal(-1);
  readonly brandingUpdated = signal(false);
  readonly websiteDomain = signal('');
  readonly twitter = signal('');
  readonly instagram = signal('');

  setColours({ bgColor, textColor, highlight, tabBarLinks }: Branding, selectedPalette: number): void {
    this.branding.set({ bgColor, textColor, highlight, tabBarLinks: tabBarLinks ?? textColor });
    this.selectedPalette.set(selectedPalette);
    this.brandingUpdated.set(true);
  }

  private async saveBranding(): Promise<boolean> {
    const club = this.currentClub();
    if (!club) return false;

    const logo = this.logoMatchingColour(club, this.branding().bgColor);
    const saved = await this.account.updateClubWS(
      {
        branding: { ...club.branding, ...this.branding(), logo },
        socialHandles: this.editedSocialHandles(club),
        ...(this.websiteDomain() && { websiteDomain: this.websiteDomain() }),
      },
      club.club,
      'below',
    );
    if (typeof saved !== 'string') {
      this.currentClub.set(saved);
    }
    return typeof saved !== 'string';
  }

  /** The club's own logo, or if it has none, a standard logo that matches the colours. */
  private logoMatchingColour({ branding, sportCodeId }: ClubRecord, bgColor = ''): string | undefined {
    return isStockImage(branding.logo) ? standardLogoForColour(bgColor, sportCodeId) : branding.logo;
  }

  private editedSocialHandles({ socialHandles }: ClubRecord) {
    return { ...socialHandles, twitter: this.twitter().trim(), instagram: this.instagram().trim() };
  }

  /**
   * Postpones the step for the club's colours. The club gets those of the preview instead of the original grey, and
   * what was typed is saved.
   */
  async customiseLater(): Promise<void> {
    const club = this.currentClub();
    if (!club) return;

    const { branding } = club;
    const isGrey = hasDefaultColours(branding);
    const { bgColor = appPalette.primary, highlight = appPalette.secondary } = this.branding();
    const { textColor = appPalette.primaryContrast, tabBarLinks = textColor } = this.branding();
    const look = { bgColor, highlight, textColor, tabBarLinks, logo: this.logoMatchingColour(club, bgColor) };
    const socialHandles = this.editedSocialHandles(club);
    const { twitter = '', instagram = '' } = club.socialHandles ?? {};
    const isTyped = socialHandles.twitter !== twitter || socialHandles.instagram !== instagram;
    const websiteDomain = this.websiteDomain();
    if (!isGrey && !isTyped && !websiteDomain) return;

    const changes = {
      ...(isGrey && { branding: { ...branding, ...look } }),
      ...(isTyped && { socialHandles }),
      ...(websiteDomain && { websiteDomain }),
    };
    const saved = await this.account.updateClubWS(changes, club.club, 'below');
    if (typeof saved !== 'string') {
      this.currentClub.set(saved);
    }
  }

  // ---- Last step ----

  /** True once the person has opened the setup of card payments. The button to postpone it is then no longer needed. */
  readonly stripeContinue = signal(false);

  async connectStripe(): Promise<void> {
    this.stripeContinue.set(true);
    const cssClass = this.resolution.isMobileResolution ? 'swipeToClose' : 'show-stripe-modal';
    const done = await this.modals.open(newStripeSetup, { onBoarding: true, inModal: true }, { cssClass });
    if (done?.accountCreated) {
      await this.finish();
    }
  }

  readonly hasWaitingRoom = signal(true);

  /** Changes whether new members have to wait until an administrator accepts them. */
  async saveWaitingRoomChange(hasWaitingRoom: boolean): Promise<void> {
    const club = this.currentClub();
    if (!club) return;

    const before = this.hasWaitingRoom();
    this.hasWaitingRoom.set(hasWaitingRoom);
    const known = typeof club.registrationSettings === 'object' ? club.registrationSettings : {};
    const registrationSettings = { ...known, waitingRoom: hasWaitingRoom };
    const saved = await this.account.updateClubWS({ registrationSettings }, club.club, 'below');
    if (typeof saved === 'string') {
      this.hasWaitingRoom.set(before);
    } else {
      this.currentClub.set(saved);
    }
  }

  async finish(): Promise<void> {
    sessionStorage.removeItem(leftKey);
    const club = this.currentClub();
    const user = this.founder ?? this.account.getCurrentUser();
    if (club) {
      this.clubSetup.setAttribute(SetupStep.Finished, club, user.userAccountId);
    }
    const { sqpTypeRef } = this.campaign;
    if (club && sqpTypeRef) {
      this.squeezePages.recordSqpSignUp(sqpTypeRef, club, user.userAccountId);
    }
    removeStoredCampaign();
    const [mobile] = user.mobiles;
    if (this.platform.isNative && mobile && !mobile.mobileVerified) {
      await this.doSMSValidation(mobile.number);
    }
    await this.navigation.navigateRoot('/app/dashboard');
  }

  private async doSMSValidation(numberObj: string): Promise<void> {
    const sent = await this.mobileSignIn.requestCode(numberObj).catch(() => undefined);
    if (!sent) return;

    const { action, clientShouldSMS, codeLength } = sent;
    const email = action === 'sentEmail';
    const check = { numberObj, clientShouldSMS, codeLength, showBack: true, email };
    await this.modals.open(validateSms, check, noBackdropDismiss);
  }

  // ---- Continuing with an unfinished club ----

  /**
   * Finds the unfinished clubs at this step, and asks which one to continue if there are several. Returns false if the
   * person doesn't want to continue.
   */
  private async checkStepClubAttribute(step: number): Promise<boolean> {
    const clubs = this.account.clubService;
    const rows = (await this.clubSetup.checkStepClubAttribute(step)) ?? [];
    const ids = new Set(rows.map(({ dravoVoucherId }) => dravoVoucherId));
    // The person may have left some of these clubs, or they were deleted.
    const pending = clubs.getClubs().filter(({ dravoVoucherId }) => ids.has(dravoVoucherId));
    const isChosen = pending.length < 2 || (await this.askWhichClubToFinish(pending));
    if (!isChosen) return false;

    const club = clubs.getCurrentClub();
    this.currentClub.set(club);
    this.useSettingsOfClub(club);
    void this.toasts.presentToast(this.language.text('createClub.setupOf', { club: club.title }));
    return true;
  }

  /** Takes over the settings that the club already has. */
  private useSettingsOfClub({ branding, socialHandles, registrationSettings }: ClubRecord): void {
    if (!hasDefaultColours(branding)) {
      this.branding.set(branding);
    }
    this.twitter.set(socialHandles?.twitter ?? '');
    this.instagram.set(socialHandles?.instagram ?? '');
    this.hasWaitingRoom.set(registrationSettings?.waitingRoom ?? true);
  }

  private async askWhichClubToFinish(pending: ClubRecord[]): Promise<boolean> {
    const clubs = this.account.clubService;
    const role = await this.alerts.ask<string>(
      'signUp.severalClubs',
      'signUp.severalClubsHelp',
      {
        ...Object.fromEntries(pending.map(({ club, title }) => [club, title])),
        cancel: 'signUp.exitSetup',
      },
      { backdropDismiss: false },
    );
    const chosen = pending.find(({ club }) => club === role);
    if (chosen) {
      clubs.changeClub(chosen.addressBookId);
      return true;
    }

    // Compare the codes and not the objects, because the clubs may have been loaded again.
    const unfinished = new Set(pending.map(({ club }) => club));
    const other = clubs.getClubs().find(({ club }) => !unfinished.has(club));
    if (other) {
      await this.account.setCurrentClubByCode(other.club);
      await this.navigation.navigateRoot('/app/dashboard');
    } else {
      await this.account.logout(true);
      await this.navigation.navigateRoot('/welcome');
    }
    return false;
  }

  /** Selects the country of the phone number, unless the person has chosen another one. */
  onPhoneChange(value: PhoneValue | null): void {
    this.mobile.set(value);
    const country = value && countryByCode(value.countryCode);
    if (country && !this.choseCountry()) {
      this.countryId.set(country.id);
    }
  }

  chooseCountry(id: number): void {
    this.choseCountry.set(id > 0);
    this.countryId.set(id);
  }
}

/** Whether the club still has the grey colours that every new club gets. */
const hasDefaultColours = ({ bgColor }: Branding) => bgColor === brandPresets[0]?.bgColor;

function read<Kept>(key: string): Kept | undefined {
  try {
    return JSON.parse(sessionStorage.getItem(key) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}
