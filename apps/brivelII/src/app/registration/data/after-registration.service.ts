import { inject, Injector, Service } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ageOf, isAdult, relativeIds } from '@common/members';
import type { OpenClub, RegistrationPerson, RegistrationSaveResult } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubRegisterService } from './club-register.service';

const SIGN_IN_TIMEOUT_MS = 20_000;

/** The account of a new member, with the secret that signs them in. */
type NewAccount = Pick<RegistrationSaveResult, 'userAccountId' | 'userHash'>;

/** Opens the next page when a registration is saved: the club's questions, the waiting room or the club itself. */
@Service()
export class AfterRegistrationService {
  private readonly account = inject(UserAccountService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly injector = inject(Injector);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly logOut = inject(LogOutService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  /** The result of the registration, while the person answers the club's questions. */
  private savedRegistration?: RegistrationSaveResult;
  /** True if the person has given all details that the home page would ask new members for. */
  private hasCompleteProfile = false;
  /** True if the person was already signed in before the registration. */
  private wasSignedIn = false;
  /** True if the club still has to accept one of the new players. */
  private hasWaitingPlayers = false;
  private familyIds: number[] = [];

  async continueAfterSaving(result: RegistrationSaveResult, club: OpenClub): Promise<void> {
    try {
      await this.openNextPage(result, club);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      // The registration is saved. Only the sign-in has failed, so the person can sign in on the final page.
      this.clubRegister.clearJustReg();
      await this.openFinalPage(club, result);
    } finally {
      this.clubRegister.resetConsent();
    }
  }

  private async openNextPage(result: RegistrationSaveResult, club: OpenClub): Promise<void> {
    const registration = this.clubRegister.getRegObj();
    const [firstPlayer] = registration?.players ?? [];
    // Adults who register themselves are signed in, even if somebody else is the guardian of the children.
    const isAdultPlayer = registration?.registered === 'myself' && isAdult(ageOf(firstPlayer?.dateOfBirth));
    const registeredGuardian = isAdultPlayer ? undefined : result.guardians[0];
    const registrant = (isAdultPlayer ? undefined : registration?.guardians[0]) ?? firstPlayer;
    const { userAccountId, userHash } = registeredGuardian ?? result;
    const newAccount = { userAccountId, userHash };

    this.storeResult(result, userAccountId);
    this.hasCompleteProfile = !!registrant?.gender;
    this.clubRegister.finishRegistration();
    if (registration?.fromPath) {
      await this.finishAddingRelative(result, club, newAccount, registrant, registration.fromPath);
    } else {
      await this.welcomeNewMember(result, club, newAccount, firstPlayer?.registrationLabelId);
    }
  }

  /** Stores what the following pages need to know about the registration. */
  private storeResult({ guardians, players }: RegistrationSaveResult, userAccountId: number): void {
    const register = this.clubRegister;
    const playerIds = players.map((player) => player.userAccountId);
    const signedInId = this.account.getCurrentUser().userAccountId;
    register.beenInvited = [...guardians, ...players].some(({ contactAccount }) => contactAccount);
    register.newMemberIds = playerIds;
    register.isPlaceRequested = players.some(({ asked }) => asked);
    this.hasWaitingPlayers = players.some(({ waiting }) => waiting);
    this.wasSignedIn = !register.getJustReg() && signedInId === userAccountId;
    this.familyIds = [...new Set([userAccountId, ...playerIds])];
  }

  /** Returns to the page from which somebody has added a child or a guardian. */
  private async finishAddingRelative(
    result: RegistrationSaveResult,
    club: OpenClub,
    newAccount: NewAccount,
    registrant: RegistrationPerson | undefined,
    fromPath: string,
  ): Promise<void> {
    const { AddRelativeService } = await import('./add-relative.service');
    const relatives = this.injector.get(AddRelativeService);
    const { hasWaitingPlayers } = this;
    const { userAccountId, userHash } = newAccount;
    if (userHash && this.isParentSignedInAsChild(result, club, registrant)) {
      const canChangeAccount = await this.confirmAccountChange(userAccountId);
      if (canChangeAccount) {
        await this.signInAs(newAccount, club, this.account.rememberMe);
      }
    }
    // The family has to be updated first, because the waiting room shows it.
    if (hasWaitingPlayers) {
      await relatives.updateFamily(result, club);
    }
    this.clubRegister.setJustReg(userHash, userAccountId, club.club, 'addRelative');
    await this.navigation.navigateRoot(hasWaitingPlayers ? '/club/waiting' : fromPath);
    this.clubRegister.clearJustReg();
    if (!hasWaitingPlayers) {
      await relatives.updateFamily(result, club);
    }
  }

  /**
   * The club may have stored the parent's email address for the child, so that they are signed in as the child. They
   * should then change to their own account, unless they would have to wait there and couldn't see the child's matches.
   */
  private isParentSignedInAsChild(
    { guardians, players }: RegistrationSaveResult,
    { registrationSettings }: OpenClub,
    registrant: RegistrationPerson | undefined,
  ): boolean {
    const { userAccountId: signedInId, email } = this.account.getCurrentUser();
    const hasWaitingRoom = registrationSettings?.waitingRoom !== false;
    const mustParentWait = guardians[0]?.waiting ?? hasWaitingRoom;
    const hasSameEmail = !!email && registrant?.email.trim().toLowerCase() === email.toLowerCase();
    const isSignedInAsPlayer = players.some(({ userAccountId }) => userAccountId === signedInId);
    return !mustParentWait && hasSameEmail && isSignedInAsPlayer;
  }

  /** Opens the club's questions, the club or its waiting room. If the person can't be signed in, opens the final page. */
  private async welcomeNewMember(
    result: RegistrationSaveResult,
    club: OpenClub,
    newAccount: NewAccount,
    chosenGroupId: number | undefined,
  ): Promise<void> {
    const groupWithoutQuestions = Number(club.registrationSettings?.['skipRegFormLabelId']);
    const hasQuestions = (club.editedRegistrationOptions ?? 0) > 0;
    const skipsQuestions = !!chosenGroupId && groupWithoutQuestions === Number(chosenGroupId);
    // Without a `userHash`, nobody has proven who they are. They aren't signed in, and will see the club at their next
    // sign-in.
    const isProven = !!newAccount.userHash;
    if ((hasQuestions && skipsQuestions) || !isProven) {
      await this.openFinalPage(club, result);
      return;
    }

    const canEnterClub = !this.mustWaitForClub(club);
    const mustSignIn = hasQuestions || !canEnterClub || this.isNative || this.wasSignedIn;
    const canContinue = mustSignIn ? await this.confirmAccountChange(newAccount.userAccountId) : true;
    if (!canContinue) {
      await this.openFinalPage(club, result);
    } else if (hasQuestions) {
      await this.openQuestions(result, club, newAccount);
    } else {
      await this.continueWithoutQuestions(result, club, newAccount, mustSignIn);
    }
  }

  private async continueWithoutQuestions(
    result: RegistrationSaveResult,
    club: OpenClub,
    newAccount: NewAccount,
    mustSignIn: boolean,
  ): Promise<void> {
    const canEnterClub = !this.mustWaitForClub(club);
    const confirmsMobile = await this.startMobileConfirmation(result.mobileNumber, club);
    if (confirmsMobile) return;

    if (mustSignIn) {
      await this.signInAs(newAccount, club, canEnterClub);
      await this.openClubOrWaitingRoom(club, canEnterClub);
    } else {
      await this.openFinalPage(club, result);
    }
  }

  private async openQuestions(
    result: RegistrationSaveResult,
    club: OpenClub,
    newAccount: NewAccount,
  ): Promise<void> {
    this.savedRegistration = result;
    this.clubRegister.setJustReg(newAccount.userHash, newAccount.userAccountId, club.club);
    const staysSignedIn = this.isNative && !this.mustWaitForClub(club);
    await this.signInAs(newAccount, club, staysSignedIn);
    await this.navigation.navigateRoot('/registrationForm/membership', {
      queryParams: { returnUrl: 'registrationForm/membership' },
    });
  }

  /** Continues when the person has answered the club's questions or postponed them. */
  async continueAfterQuestions(club: OpenClub): Promise<void> {
    const { savedRegistration } = this;
    this.savedRegistration = undefined;
    const hasPaymentsDue = await this.hasPaymentsDue();
    if (hasPaymentsDue) {
      await this.openPayments(club);
      return;
    }

    const confirmsMobile = await this.startMobileConfirmation(savedRegistration?.mobileNumber, club);
    if (confirmsMobile) return;

    const canEnterClub = !this.mustWaitForClub(club);
    const staysSignedIn = !canEnterClub || this.isNative || this.wasSignedIn;
    if (staysSignedIn || !savedRegistration) {
      await this.openClubOrWaitingRoom(club, canEnterClub);
      return;
    }

    this.clubRegister.clearJustReg();
    await this.openFinalPage(club, savedRegistration);
  }

  private async openPayments(club: OpenClub): Promise<void> {
    // After paying, these people continue to the club or its waiting room. Others are signed out.
    const mustWait = this.mustWaitForClub(club);
    if (mustWait || this.wasSignedIn) {
      this.clubRegister.continueAfterPayment = () => this.openClubOrWaitingRoom(club, !mustWait);
    }
    await this.navigation.navigateRoot('/payments');
  }

  /** Whether the family has unpaid invoices, or should buy a membership. Returns false if this can't be loaded. */
  private async hasPaymentsDue(): Promise<boolean> {
    const { userAccountId, dependants, addressBookId = 0 } = this.account.getCurrentUser();
    const familyIds = [userAccountId, ...relativeIds(dependants, addressBookId)];
    const { FamilyDuesService } = await import('@app/payments/invoices/data/family-dues.service');
    return this.injector.get(FamilyDuesService).owesAnything(familyIds);
  }

  private async openClubOrWaitingRoom({ club }: OpenClub, canEnterClub: boolean): Promise<void> {
    this.clubRegister.clearJustReg();
    await this.account.setCurrentClubByCode(club);
    await this.navigation.navigateRoot(canEnterClub ? '/app/dashboard' : '/club/waiting');
    if (this.wasSignedIn) {
      // The members on this device were loaded before the child was added, so the family is loaded again.
      const { AddressBookService } = await import('@app/contacts/data/address-book.service');
      await this.injector.get(AddressBookService).getMissingContactList(this.familyIds);
    }
    if (canEnterClub && this.clubRegister.isPlaceRequested) {
      await this.toasts.presentToastWithOptions('clubRegComplete.asked');
    }
  }

  /** In the app, asks new members to confirm their phone number. Returns true if this has opened another page. */
  private async startMobileConfirmation(
    mobileNumber: string | undefined,
    { club }: OpenClub,
  ): Promise<boolean> {
    // Confirming the number would sign the person out, and hide their other clubs.
    if (this.wasSignedIn) return false;

    const [firstMobile] = this.account.getCurrentUser().mobiles ?? [];
    const isVerified = !!firstMobile?.mobileVerified;
    if (!isVerified) {
      this.clubRegister.showChangeClub = false;
    }
    if (isVerified || !this.isNative || !mobileNumber) return false;

    const { MobileConfirmationService } = await import('./mobile-confirmation.service');
    await this.injector.get(MobileConfirmationService).confirmMobileAndContinue(mobileNumber, club);
    return true;
  }

  /**
   * Whether the app can sign in as the new member. If somebody else is signed in, they are asked first, because their
   * unsent data would be lost.
   */
  private async confirmAccountChange(newUserId: number): Promise<boolean> {
    const signedInId = this.account.getCurrentUser().userAccountId;
    const isSomebodyElseSignedIn = !!signedInId && signedInId !== newUserId;
    return isSomebodyElseSignedIn ? this.logOut.confirmDataLoss() : true;
  }

  /** Signs in as the new member, unless they are already signed in. */
  private async signInAs(newAccount: NewAccount, club: OpenClub, staysSignedIn: boolean): Promise<void> {
    const signedInId = this.account.getCurrentUser().userAccountId;
    if (signedInId === newAccount.userAccountId) {
      await this.account.getFreshUserDetails();
    } else {
      if (signedInId) {
        await this.account.logoutSilently();
      }
      await this.logIn(newAccount, club, staysSignedIn);
    }
    if (this.hasCompleteProfile) {
      const { UserActionService } = await import('@app/shared/data/user-action.service');
      this.injector.get(UserActionService).record('hasCompletedProfile');
    }
    if (this.clubRegister.acceptedPrivacy) {
      await this.recordPrivacyConsent(newAccount.userAccountId, club);
    }
  }

  private async logIn(
    { userAccountId, userHash }: NewAccount,
    { club: lastClubCode }: OpenClub,
    staysSignedIn: boolean,
  ): Promise<void> {
    const details = { userAccountId, userHash, lastClubCode, noPushTokens: false };
    const isSignedIn = this.account.currentUser.pipe(filter((user) => user.userAccountId === userAccountId));
    const logIn = async () => {
      await this.account.loginOnThisPage(details, { rememberMe: staysSignedIn });
      await firstValueFrom(race(isSignedIn, timer(SIGN_IN_TIMEOUT_MS)));
      this.account.storeLoginInTab();
    };
    await this.loader.withLoader(logIn, 2 * SIGN_IN_TIMEOUT_MS, {
      message: 'registration.settingUp',
      spinner: 'bubbles',
      offline: true,
    });
  }

  /** Stores that the new member has accepted the club's privacy notices. */
  private async recordPrivacyConsent(userAccountId: number, { dravoVoucherId }: OpenClub): Promise<void> {
    const { UserAttributesService } = await import('@app/shared/data/user-attributes.service');
    const consent = {
      attributeId: -1,
      userAccountId,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name: 'privacyAccepted',
      value: 'true',
    };
    void this.injector.get(UserAttributesService).record(consent);
  }

  /** Opens the final page. It tells new members if they have to wait until the club accepts them. */
  private async openFinalPage(
    { club }: OpenClub,
    { players, guardians }: RegistrationSaveResult,
  ): Promise<void> {
    const mustWait = [...players, ...guardians].some(({ waiting }) => waiting);
    const queryParams = mustWait ? { waits: true } : {};
    await this.navigation.navigateRoot(['/club/register', club, 'complete'], { queryParams });
  }

  /** Whether the new member, or a child added by a member, has to wait until the club accepts them. */
  private mustWaitForClub({ registrationSettings }: OpenClub): boolean {
    if (!this.account.waitingIsLive) return false;
    if (this.wasSignedIn) return this.hasWaitingPlayers;

    const hasWaitingRoom = registrationSettings?.waitingRoom !== false;
    return hasWaitingRoom && !this.clubRegister.beenInvited;
  }
}
