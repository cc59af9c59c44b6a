/*
 * Turns URL parameters into a request for a new club, sends it and signs the founder in with the
 * answer. Each attempt signs out the current user, starts a timer, checks whether the person
 * already has an account, and then creates the club. If the answer demands a password, the page
 * asks for it and runs the whole attempt again with it. Other refusals end in a message and lead
 * to the sign-in or to the page for booking a demo. The person can also have a code sent by email
 * instead.
 */
import { Component, inject, input, type OnDestroy, type OnInit, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { countryByCode } from '@common/countries';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import { decodeUriSafely } from '@common/parse-url';
import type { NewClub, NewClubAnswer } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { buildShortCode, doMissingSlideStuff, timezoneOfNewClub } from '../data/new-club';
import { NewClubSetupService } from '../data/new-club-setup.service';
import { NewClubService } from '../data/new-club.service';
import { OneTimeCodeService } from '../data/one-time-code.service';

/** If the club isn't created within this time, the person can try again. */
const CREATION_TIMEOUT_MS = 15_000;
/**
 * Used only if the list of countries has no entry for the code.
 */
const DEFAULT_COUNTRY_ID = 1000;

/** The codes of the countries, by the names that Brivel's website uses. All others count as the United Kingdom. */
const countryCodes: Record<string, string> = {
  'United States': 'us',
  Canada: 'ca',
  Australia: 'au',
  'New Zealand': 'nz',
  'South Africa': 'za',
  Ireland: 'ie',
};

/** Creates a club and its administrator's account with the data from Brivel's website. */
@Component({
  selector: 'app-push-to-club',
  imports: [ionic, ShirtComponent, TranslatePipe],
  templateUrl: './push-to-club.page.html',
  styleUrl: './push-to-club.page.css',
  host: { class: 'club' },
})
export class PushToClubPage implements OnInit, OnDestroy {
  private readonly alerts = inject(AlertsService);
  private readonly analytics = inject(AnalyticsService);
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly navigation = inject(NavController);
  private readonly clubSetup = inject(NewClubSetupService);
  private readonly newClubs = inject(NewClubService);
  private readonly account = inject(UserAccountService);

  // These inputs come from the URL.
  readonly clubName = input('');
  /** In spite of its name, this is the name of a country. */
  readonly countryCode = input('');
  readonly sportCodeId = input('');
  readonly email = input('');
  readonly name = input('');
  readonly phone = input('');

  protected readonly isModalOpen = signal(true);
  protected readonly showLottie = signal(false);
  protected readonly isLoadTimeout = signal(false);
  protected readonly displayStatus = signal<string[]>([]);
  protected readonly shirts = [0, 1, 2, 3, 4];
  /**
   * Shared by all attempts and cleared before each new start, so at most one timer is pending.
   */
  private timeoutTimer?: ReturnType<typeof setTimeout>;
  /** The id of the request, so that several attempts create only one club. */
  private readonly uuid = crypto.randomUUID();

  /**
   * Not awaited here. An attempt to create the club waits for its own logout.
   */
  ngOnInit(): void {
    void this.account.logoutSilently();
  }

  ngOnDestroy(): void {
    clearTimeout(this.timeoutTimer);
  }

  /**
   * Starts again without a password, even if one was typed before. If it is still needed, the
   * person is asked again.
   */
  protected async retry(): Promise<void> {
    await this.pushToClub();
  }

  /** Creates the club. A password is only needed if the person already has an account with one. */
  protected async pushToClub(password?: string): Promise<void> {
    await this.account.logoutAndKeepLogin();
    // Only retryWithPassword passes a password in this class. The modal then stays in view instead
    // of the animation.
    const isModalShown = !!password;
    this.startWaiting(isModalShown);
    this.analytics.trackPageView('/create/doPushCreate');

    const newClub = this.getNewClubObj();
    if (!newClub) return;

    const { firstName, lastName, mobileNumber, email } = newClub;
    // The check expects a full name and a nested phone number, so the flat fields of the request
    // are rearranged for it.
    const person = {
      fullName: fullName({ firstName, lastName }),
      mobileObj: { e164Number: mobileNumber },
      email,
    };
    const { checked, userAccountId } = await this.clubSetup.asyncNewUserCheck(person);
    // The attempt ends without a request for a club. The timer still runs, so after 15 seconds
    // isLoadTimeout becomes true.
    if (checked === 'error') return;

    // With this id, the request refers to the account that the person already has.
    if (checked === 'existingUser') {
      newClub.userAccountId = userAccountId;
    }
    const answer = await this.postCreateClub(newClub, password);
    // Undefined also covers a refusal that was solved by a password. In that case the nested call
    // of pushToClub has already signed the founder in, and this outer call must not do it again.
    if (answer) {
      await this.signInFounder(answer);
    }
  }

  private startWaiting(isModalShown: boolean): void {
    this.showLottie.set(!isModalShown);
    this.isModalOpen.set(isModalShown);
    this.isLoadTimeout.set(false);
    // Without this, a retry 10 seconds after the first attempt would be reported as too slow after
    // only 5 seconds, by the old timer.
    clearTimeout(this.timeoutTimer);
    this.timeoutTimer = setTimeout(() => this.isLoadTimeout.set(true), CREATION_TIMEOUT_MS);
    this.displayStatus.set([]);
  }

  private async signInFounder({ newClubBean, userHash }: NewClubAnswer): Promise<void> {
    if (!newClubBean || !userHash) return;

    const { currentUserAccountId: userAccountId, club: lastClubCode } = newClubBean;
    const loginDetails = { userAccountId, userHash, lastClubCode, noPushTokens: false };
    const staysSignedIn = true;
    // Waiting ends only after the login, so the person doesn't see an idle page in between.
    await this.account.login(loginDetails, staysSignedIn);
    this.stopWaiting();
    this.isModalOpen.set(false);
  }

  /** If the club can't be created now, sends the person a code to create an account or to sign in. */
  protected async oneTimeRegister(email: string, firstName: string, familyName: string): Promise<boolean> {
    if (!email) return false;

    const visitor = { firstName, familyName };
    const recipient = { email, remember: true };
    // Tries to register first. If the address already has an account, the answer is
    // 'please_use_login', and a second request asks for a login code. The result of that second
    // request then decides what this method returns.
    let result = await this.oneTimeCodes.sendCode({ ...recipient, purpose: 'register' }, undefined, visitor);
    if (result === 'please_use_login') {
      result = await this.oneTimeCodes.sendCode({ ...recipient, purpose: 'login' }, undefined, visitor);
    } else if (result === 'sent_email') {
      await this.alerts.showMessage(undefined, 'signUp.push.checkMail');
    } else if (result === 'unreadable') {
      await this.alerts.showMessage(undefined, 'signUp.contactSupport');
    }
    return result === 'sent_email';
  }

  protected readonly sendEmailCode = new Task(async () => {
    const { firstName, lastName } = this.splitName();
    const email = decodeUriSafely(this.email());
    const isSent = await this.oneTimeRegister(email, firstName, lastName);
    if (!isSent) return;

    // The method above only says whether a code was sent. Which of the two kinds it was is known
    // to the service, and each kind has its own page for entering it.
    const isForLogin = this.oneTimeCodes.sentCode()?.purpose === 'login';
    await this.navigation.navigateForward(isForLogin ? '/welcome/login/otc' : '/welcome/login/otc-register');
  });

  private splitName(): { firstName: string; lastName: string } {
    // The first word is the first name and the rest is the last name: 'First Middle Last' becomes
    // 'First' and 'Middle Last'. A single word leaves the last name empty, and an empty input
    // leaves both empty.
    const [firstName = '', ...otherNames] = this.name().trim().split(/\s+/);
    return { firstName, lastName: otherNames.join(' ') };
  }

  /**
   * The data of the new club, or undefined if a parameter is missing or the name contains no usable letters. Brivel's
   * website encodes some values twice, so they are decoded again.
   */
  private getNewClubObj(): NewClub | undefined {
    const title = this.clubName();
    const club = buildShortCode(title);
    const parameters = [
      title,
      this.countryCode(),
      this.sportCodeId(),
      this.email(),
      this.name(),
      this.phone(),
    ];
    // The parameters are still strings here, so a sport id of '0' counts as present. Only empty
    // ones are refused.
    const isComplete = !!club && parameters.every(Boolean);
    if (!isComplete) {
      console.warn('missing params');
      return undefined;
    }

    const countryName = decodeUriSafely(this.countryCode());
    // 'Canada' gives 'ca', while a name that isn't in the table, such as 'France', gives 'gb'.
    const country = countryByCode(countryCodes[countryName] ?? 'gb');
    const countryCode = country?.code ?? 'GB';
    const anySport = 0;
    // The branding is taken out because the request carries it as JSON text. The defaults are
    // spread first, so the values from the URL replace them where both have the same field.
    const { branding, ...defaultSettings } = doMissingSlideStuff(anySport);
    return {
      ...defaultSettings,
      timezone: timezoneOfNewClub(countryCode),
      uuid: this.uuid,
      branding: JSON.stringify(branding),
      club,
      sportCodeId: Number(this.sportCodeId()),
      title,
      singleTeam: false,
      teamName: 'Team Name',
      schoolVoucher: '',
      ...this.splitName(),
      email: decodeUriSafely(this.email()),
      countryId: country?.id ?? DEFAULT_COUNTRY_ID,
      countryCode: countryCode.toLowerCase(),
      mobileNumber: decodeUriSafely(this.phone()),
    };
  }

  /** Returns undefined if the club wasn't created. The person has then already read why. */
  private async postCreateClub(newClub: NewClub, password?: string): Promise<NewClubAnswer | undefined> {
    // A failed request becomes an empty answer. It then takes the same path as a refusal without a
    // reason and ends in explainFailure.
    const answer = await this.newClubs.create(newClub, { password }).catch((): NewClubAnswer => ({}));
    // Both values are needed to sign the founder in, so an answer with only one of them counts as
    // a refusal.
    const isCreated = !!answer.newClubBean?.currentUserAccountId && !!answer.userHash;
    if (isCreated) {
      this.addStatus('signUp.push.created');
      return answer;
    }

    // Must come before the dialogs, or the timer could report a timeout while the person is still
    // reading or typing a password.
    this.stopWaiting();
    await this.handleRefusal(newClub, answer);
    return undefined;
  }

  private async handleRefusal(newClub: NewClub, answer: NewClubAnswer): Promise<void> {
    const { errorMessage, requirePassword = false, info = '' } = answer;
    // Only the wording of info tells the two kinds of existing account apart, and the comparison
    // is case-sensitive. If the server's text changes, the case falls through to the general
    // failure message. An error message takes precedence over both.
    const needsPassword = requirePassword && info.includes('Existing account found in Corvane');
    const hasAccountWithoutPassword = requirePassword && info.includes('Existing account found in brivel');
    if (errorMessage) {
      this.addStatus(errorMessage);
      await this.explainFailure();
    } else if (needsPassword) {
      await this.retryWithPassword(newClub);
    } else if (hasAccountWithoutPassword) {
      await this.explainExistingAccount();
    } else {
      await this.explainFailure();
    }
  }

  private async retryWithPassword(newClub: NewClub): Promise<void> {
    this.addStatus('signUp.push.passwordNeeded');
    const password = await this.askPassword(newClub);
    // If the prompt is cancelled or left empty, the attempt ends here. Otherwise everything runs
    // again with the same request id.
    if (password) {
      await this.pushToClub(password);
    }
  }

  private addStatus(status: string): void {
    // Builds a new array, because a signal compares by reference and wouldn't notice a line pushed
    // into the old one.
    this.displayStatus.update((lines) => [...lines, status]);
  }

  /**
   * Leaves isModalOpen alone, because a refusal and a successful login treat the modal
   * differently.
   */
  private stopWaiting(): void {
    clearTimeout(this.timeoutTimer);
    this.isLoadTimeout.set(false);
    this.showLottie.set(false);
  }

  /**
   * Shows the address, so that the person knows which account's password is meant. A tap beside
   * the prompt doesn't close it.
   */
  private askPassword({ email, title }: NewClub): Promise<string | undefined> {
    return this.alerts.prompt(
      title,
      'signUp.push.passwordNeeded',
      { type: 'password', attributes: { autocomplete: 'current-password' } },
      'continueButton',
      { subHeader: email, backdropDismiss: false },
    );
  }

  private async explainExistingAccount(): Promise<void> {
    const wantsToSignIn = await this.alerts.confirm(
      'signUp.push.existing',
      'signUp.push.existingHelp',
      'signUp.push.login',
      'signUp.sms.goBack',
    );
    // Any other answer leads out of the app to the demo page, as after a general failure.
    if (wantsToSignIn) {
      await this.navigation.navigateRoot('/');
    } else {
      this.openDemoBooking();
    }
  }

  private async explainFailure(): Promise<void> {
    // Awaited first, because the next step loads another page and would take the message away.
    await this.alerts.showMessage('signUp.push.failed', 'signUp.push.failedHelp', 'signUp.sms.goBack');
    this.openDemoBooking();
  }

  private openDemoBooking(): void {
    location.assign(`${Environment.webHost}/bweb/21/bookADemo.jsp`);
  }

  /** Returns to the previous page. If there is none, opens the welcome page. */
  protected async closeModal(): Promise<void> {
    // The modal on this page has added entries of its own to the browser's history.
    const modalEntryCount = history.state?.modal?.level ?? 0;
    // The extra 1 stands for the entry of this page itself. With one entry from the modal, a
    // history of 2 has nothing to go back to, while a history of 3 has a previous page.
    const hasPreviousPage = history.length > modalEntryCount + 1;
    if (hasPreviousPage) {
      this.navigation.back();
    } else {
      await this.navigation.navigateRoot('/welcome');
    }
  }
}
