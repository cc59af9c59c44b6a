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

/** If the club isn't created within this time, in milliseconds, the person can try again. */
const patience = 15_000;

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
  private readonly ncos = inject(NewClubSetupService);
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
  private timeoutTimer?: ReturnType<typeof setTimeout>;
  /** The id of the request, so that several attempts create only one club. */
  private readonly uuid = crypto.randomUUID();

  ngOnInit(): void {
    void this.account.logout(true, false);
  }

  ngOnDestroy(): void {
    clearTimeout(this.timeoutTimer);
  }

  protected async retry(): Promise<void> {
    await this.pushToClub();
  }

  protected async pushToClub(password?: string): Promise<void> {
    await this.account.logout(false, false);
    this.showLottie.set(!password);
    this.isModalOpen.set(!!password);
    this.isLoadTimeout.set(false);
    clearTimeout(this.timeoutTimer);
    this.timeoutTimer = setTimeout(() => this.isLoadTimeout.set(true), patience);
    this.displayStatus.set([]);
    this.analytics.trackPageView('/create/doPushCreate');

    const record = this.getNewClubObj();
    if (!record) return;

    const { firstName, lastName, mobileNumber, email } = record;
    const found = await this.ncos.asyncNewUserCheck({
      fullName: fullName({ firstName, lastName }),
      mobileObj: { e164Number: mobileNumber },
      email,
    });
    if (found.checked === 'error') return;

    if (found.checked === 'existingUser') {
      record.userAccountId = found.userAccountId;
    }

    const answer = await this.postCreateClub(record, password);
    if (!answer?.newClubBean || !answer.userHash) return;

    const { currentUserAccountId: userAccountId, club: lastClubCode } = answer.newClubBean;
    const details = { userAccountId, userHash: answer.userHash, lastClubCode, noPushTokens: false };
    await this.account.login(details, true);
    this.stopWaiting();
    this.isModalOpen.set(false);
  }

  /** If the club can't be created now, sends the person a code to create an account or to sign in. */
  protected async oneTimeRegister(email: string, firstName: string, familyName: string): Promise<boolean> {
    if (!email) return false;

    const visitor = { firstName, familyName };
    const code = { email, remember: true };
    let result = await this.oneTimeCodes.sendCode({ ...code, purpose: 'register' }, undefined, visitor);
    if (result === 'please_use_login') {
      result = await this.oneTimeCodes.sendCode({ ...code, purpose: 'login' }, undefined, visitor);
    } else if (result === 'sent_email') {
      await this.alerts.showMessage(undefined, 'signUp.push.checkMail');
    } else if (result === 'unreadable') {
      await this.alerts.showMessage(undefined, 'signUp.contactSupport');
    }
    return result === 'sent_email';
  }

  protected readonly sendEmailCode = new Task(async () => {
    const { firstName, lastName } = this.splitName();
    if (!(await this.oneTimeRegister(decodeUriSafely(this.email()), firstName, lastName))) return;
    const isLogin = this.oneTimeCodes.sentCode()?.purpose === 'login';
    await this.navigation.navigateForward(isLogin ? '/welcome/login/otc' : '/welcome/login/otc-register');
  });

  private splitName() {
    const [firstName = '', ...others] = this.name().trim().split(/\s+/);
    return { firstName, lastName: others.join(' ') };
  }

  /**
   * The data of the new club, or undefined if a parameter is missing or the name contains no usable letters. Brivel's
   * website encodes some values twice, so they are decoded again.
   */
  private getNewClubObj(): NewClub | undefined {
    const title = this.clubName();
    const given = [title, this.countryCode(), this.sportCodeId(), this.email(), this.name(), this.phone()];
    const club = buildShortCode(title);
    if (!given.every(Boolean) || !club) {
      console.warn('missing params');
      return undefined;
    }

    const country = countryByCode(countryCodes[decodeUriSafely(this.countryCode())] ?? 'gb');
    const countryCode = country?.code ?? 'GB';
    const { branding, ...look } = doMissingSlideStuff(0);
    return {
      ...look,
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
      countryId: country?.id ?? 1000,
      countryCode: countryCode.toLowerCase(),
      mobileNumber: decodeUriSafely(this.phone()),
    };
  }

  private async postCreateClub(record: NewClub, password?: string): Promise<NewClubAnswer | undefined> {
    const answer = await this.newClubs.create(record, { password }).catch((): NewClubAnswer => ({}));
    const { newClubBean, userHash, errorMessage, requirePassword, info = '' } = answer;
    if (newClubBean?.currentUserAccountId && userHash) {
      this.addStatus('signUp.push.created');
      return answer;
    }

    if (errorMessage) {
      this.addStatus(errorMessage);
    } else if (requirePassword && info.includes('Existing account found in Corvane')) {
      this.stopWaiting();
      this.addStatus('signUp.push.passwordNeeded');
      const typed = await this.askPassword(record);
      if (typed) {
        await this.pushToClub(typed);
      }
      return undefined;
    } else if (requirePassword && info.includes('Existing account found in brivel')) {
      this.stopWaiting();
      await this.explainExistingAccount();
      return undefined;
    }
    this.stopWaiting();
    await this.explainFailure();
    return undefined;
  }

  private addStatus(status: string): void {
    this.displayStatus.update((lines) => [...lines, status]);
  }

  private stopWaiting(): void {
    clearTimeout(this.timeoutTimer);
    this.isLoadTimeout.set(false);
    this.showLottie.set(false);
  }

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
    if (
      await this.alerts.confirm(
        'signUp.push.existing',
        'signUp.push.existingHelp',
        'signUp.push.login',
        'signUp.sms.goBack',
      )
    ) {
      await this.navigation.navigateRoot('/');
    } else {
      this.openDemoBooking();
    }
  }

  private async explainFailure(): Promise<void> {
    await this.alerts.showMessage('signUp.push.failed', 'signUp.push.failedHelp', 'signUp.sms.goBack');
    this.openDemoBooking();
  }

  private openDemoBooking(): void {
    location.assign(`${Environment.webHost}/bweb/21/bookADemo.jsp`);
  }

  protected async closeModal(): Promise<void> {
    // Ignore the entries that the modal on this page has added to the browser's history.
    const own = 1 + (history.state?.modal?.level ?? 0);
    if (history.length > own) {
      this.navigation.back();
    } else {
      await this.navigation.navigateRoot('/welcome');
    }
  }
}
