import { inject, Injectable, Injector } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ageOf, isAdult, relativeIds } from '@common/members';
import type { OpenClub, RegistrationSaveResult } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubRegisterService } from './club-register.service';

const PATIENCE = 20_000;

/** Opens the next page when a registration is saved: the club's questions, the waiting room or the club itself. */
@Injectable({ providedIn: 'root' })
export class AfterRegistrationService {
  private readonly account = inject(UserAccountService);
  private readonly register = inject(ClubRegisterService);
  private readonly injector = inject(Injector);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly logOut = inject(LogOutService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  /** The result of the registration, while the person answers the club's questions. */
  private saved?: RegistrationSaveResult;
  /** True if the person has given all details that the home page would ask new members for. */
  private hasTold = false;
  /** True if the person was already signed in before the registration. */
  private isKnown = false;
  private somebodyWaits = false;
  private familyIds: number[] = [];

  async afterSaved(reply: RegistrationSaveResult, club: OpenClub): Promise<void> {
    try {
      await this.leadOn(reply, club);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // The registration is saved. Only the sign-in has failed, so the person can sign in on the final page.
      this.register.clearJustReg();
      await this.complete(club, reply);
    } finally {
      this.register.endConsent();
    }
  }

  private async leadOn(reply: RegistrationSaveResult, club: OpenClub): Promise<void> {
    const register = this.register;
    register.beenInvited = [...reply.guardians, ...reply.players].some(
      ({ contactAccount }) => contactAccount,
    );
    register.newcomerIds = reply.players.map(({ userAccountId }) => userAccountId);
    register.hasAsked = reply.players.some(({ asked }) => asked);
    this.somebodyWaits = reply.players.some(({ waiting }) => waiting);
    const regObj = register.getRegObj();
    // Adults who register themselves are signed in, even if somebody else is the guardian of the children.
    const isOwn = regObj?.registered === 'myself' && isAdult(ageOf(regObj.players[0]?.dateOfBirth));
    const [guardian = reply] = isOwn ? [] : reply.guardians;
    const { userHash, userAccountId } = guardian;
    this.isKnown = !register.getJustReg() && this.account.getCurrentUser().userAccountId === userAccountId;
    this.familyIds = [...new Set([userAccountId, ...reply.players.map((player) => player.userAccountId)])];
    const [registrant] = [...((!isOwn && regObj?.guardians) || []), ...(regObj?.players ?? [])];
    this.hasTold = !!registrant?.gender;
    register.endRegObj();
    if (regObj?.fromPath) {
      const { AddRelativeService } = await import('./add-relative.service');
      const relatives = this.injector.get(AddRelativeService);
      const waits = this.somebodyWaits;
      // The club may have stored the parent's email address for the child, so that they are signed in as the child.
      // They now change to their own account, unless they would have to wait there and couldn't see the child's
      // matches.
      const { userAccountId: known, email } = this.account.getCurrentUser();
      const isParent =
        !(reply.guardians[0]?.waiting ?? club.registrationSettings?.waitingRoom !== false) &&
        !!email &&
        registrant?.email.trim().toLowerCase() === email.toLowerCase();
      const isKnownChild = reply.players.some((player) => player.userAccountId === known);
      if (userHash && isParent && isKnownChild && (await this.mayBecome(userAccountId))) {
        await this.become(userAccountId, userHash, club, this.account.rememberMe);
      }
      // The family has to be updated first, because the waiting room shows it.
      if (waits) {
        await relatives.added(reply, club);
      }
      register.setJustReg(userHash, userAccountId, club.club, 'addRelative');
      await this.navigation.navigateRoot(waits ? '/club/waiting' : regObj.fromPath);
      register.clearJustReg();
      if (!waits) {
        await relatives.added(reply, club);
      }
      return;
    }

    const first = regObj?.players[0]?.registrationLabelId;
    const skipped = club.registrationSettings?.['skipRegFormLabelId'];
    const hasQuestions = (club.editedRegistrationOptions ?? 0) > 0;
    if (hasQuestions && first && Number(skipped) === Number(first)) return this.complete(club, reply);
    // Without a `userHash`, nobody has proven who they are. They aren't signed in, and will see the club at their next
    // sign-in.
    if (!userHash) return this.complete(club, reply);

    const isIn = !this.waits(club);
    const signsIn = hasQuestions || !isIn || this.isNative || this.isKnown;
    if (signsIn && !(await this.mayBecome(userAccountId))) return this.complete(club, reply);
    if (hasQuestions) {
      this.saved = reply;
      register.setJustReg(userHash, userAccountId, club.club);
      await this.become(userAccountId, userHash, club, this.isNative && !this.waits(club));
      await this.navigation.navigateRoot('/registrationForm/membership', {
        queryParams: { returnUrl: 'registrationForm/membership' },
      });
      return;
    }

    if (await this.confirmsMobile(reply.mobileNumber, club)) return;
    if (!signsIn) return this.complete(club, reply);

    await this.become(userAccountId, userHash, club, isIn);
    await this.enter(club, isIn);
  }

  /** Continues when the person has answered the club's questions or postponed them. */
  async afterQuestions(club: OpenClub): Promise<void> {
    const { saved } = this;
    this.saved = undefined;
    if (await this.owes()) {
      // After paying, these people continue to the club or its waiting room. Others are signed out.
      const waits = this.waits(club);
      if (waits || this.isKnown) {
        this.register.afterPaying = () => this.enter(club, !waits);
      }
      await this.navigation.navigateRoot('/payments');
      return;
    }
    if (await this.confirmsMobile(saved?.mobileNumber, club)) return;

    const isIn = !this.waits(club);
    if (!isIn || this.isNative || this.isKnown || !saved) return this.enter(club, isIn);

    this.register.clearJustReg();
    await this.complete(club, saved);
  }

  /**
   * Whether the family has unpaid invoices, or should buy a membership. If this can't be loaded, the registration
   * continues without it.
   */
  private async owes(): Promise<boolean> {
    const { userAccountId, dependants, addressBookId = 0 } = this.account.getCurrentUser();
    const ids = [userAccountId, ...relativeIds(dependants, addressBookId)];
    const { FamilyDuesService } = await import('@app/payments/invoices/data/family-dues.service');
    return this.injector.get(FamilyDuesService).owesAnything(ids);
  }

  private async enter({ club }: OpenClub, isIn: boolean): Promise<void> {
    this.register.clearJustReg();
    await this.account.setCurrentClubByCode(club);
    await this.navigation.navigateRoot(isIn ? '/app/dashboard' : '/club/waiting');
    if (this.isKnown) {
      // The members on this device were loaded before the child was added, so the family is loaded again.
      const { AddressBookService } = await import('@app/contacts/data/address-book.service');
      await this.injector.get(AddressBookService).getMissingContactList(this.familyIds);
    }
    if (isIn && this.register.hasAsked) {
      await this.toasts.presentToastWithOptions('clubRegComplete.asked');
    }
  }

  /** In the app, asks new members to confirm their phone number. Returns true if this has opened another page. */
  private async confirmsMobile(mobileNumber: string | undefined, { club }: OpenClub): Promise<boolean> {
    // Confirming the number would sign the person out, and hide their other clubs.
    if (this.isKnown) return false;

    const isVerified = !!this.account.getCurrentUser().mobiles?.[0]?.mobileVerified;
    if (!isVerified) {
      this.register.showChangeClub = false;
    }
    if (isVerified || !this.isNative || !mobileNumber) return false;

    const { MobileConfirmationService } = await import('@app/sign-up/data/mobile-confirmation.service');
    await this.injector.get(MobileConfirmationService).confirmMobileAndContinue(mobileNumber, club);
    return true;
  }

  /**
   * Whether the app can sign in as the new member. If somebody else is signed in, they are asked first, because unsent
   * data would be lost.
   */
  private async mayBecome(userAccountId: number): Promise<boolean> {
    const known = this.account.getCurrentUser().userAccountId;
    return !known || known === userAccountId || this.logOut.confirmDataLoss();
  }

  /** Signs in as the new member, unless they are already signed in. */
  private async become(
    userAccountId: number,
    userHash: string,
    { club: lastClubCode, dravoVoucherId }: OpenClub,
    remember: boolean,
  ) {
    const known = this.account.getCurrentUser().userAccountId;
    if (known === userAccountId) {
      await this.account.getFreshUserDetails();
    } else {
      if (known) {
        await this.account.logout(true, false);
      }
      const details = { userAccountId, userHash, lastClubCode, noPushTokens: false };
      const there = this.account.currentUser.pipe(filter((user) => user.userAccountId === userAccountId));
      await this.loader.withLoader(
        async () => {
          await this.account.login(details, remember, false);
          await firstValueFrom(race(there, timer(PATIENCE)));
          this.account.storeLoginInTab();
        },
        2 * PATIENCE,
        { message: 'registration.settingUp', spinner: 'bubbles', offline: true },
      );
    }
    if (this.hasTold) {
      const { UserActionService } = await import('@app/shared/data/user-action.service');
      this.injector.get(UserActionService).record('hasCompletedProfile');
    }
    if (!this.register.acceptedPrivacy) return;

    const { UserAttributesService } = await import('@app/shared/data/user-attributes.service');
    const row = { attributeId: -1, userAccountId, dravoVoucherId, created: -1, edited: -1 };
    const accepted = { ...row, name: 'privacyAccepted', value: 'true' };
    void this.injector.get(UserAttributesService).record(accepted);
  }

  /** Opens the final page. It says so if one of the new members has to wait until the club accepts them. */
  private async complete({ club }: OpenClub, { players }: RegistrationSaveResult): Promise<void> {
    const queryParams = players.some(({ waiting }) => waiting) ? { waits: true } : {};
    await this.navigation.navigateRoot(['/club/register', club, 'complete'], { queryParams });
  }

  /** Whether the new member, or a child added by a member, has to wait until the club accepts them. */
  private waits({ registrationSettings }: OpenClub): boolean {
    if (this.isKnown) return this.account.waitingIsLive && this.somebodyWaits;
    const isOpen = registrationSettings?.waitingRoom === false || this.register.beenInvited;
    return this.account.waitingIsLive && !isOpen;
  }
}
