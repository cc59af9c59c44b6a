import { inject, Injectable, Injector } from '@angular/core';
import { Router } from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { RegistrationSaveResult } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubRegisterService } from './club-register.service';

const PATIENCE = 20_000;

/** Leads a person on once their registration is saved: to the club's questions, into the waiting room, or in. */
@Injectable({ providedIn: 'root' })
export class AfterRegistrationService {
  private readonly account = inject(UserAccountService);
  private readonly clubRegService = inject(ClubRegisterService);
  private readonly injector = inject(Injector);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);

  async afterSaved(reply: RegistrationSaveResult, club: ClubRecord): Promise<void> {
    const register = this.clubRegService;
    register.beenInvited = [...reply.guardians, ...reply.players].some(
      ({ contactAccount }) => contactAccount,
    );
    const [guardian] = reply.guardians;
    const { userHash, userAccountId } = guardian ?? reply;
    const regObj = register.getRegObj();
    if (regObj?.fromPath) {
      register.setJustReg(userHash, userAccountId, club.club, 'addRelative');
      await this.navigation.navigateRoot(regObj.fromPath);
      register.clearJustReg();
      const { AddRelativeService } = await import('./add-relative.service');
      await this.injector.get(AddRelativeService).added(reply);
      return;
    }

    const first = regObj?.players[0]?.registrationLabelId;
    const skipped = club.registrationSettings?.['skipRegFormLabelId'];
    const hasQuestions = (club.editedRegistrationOptions ?? 0) > 0;
    if (hasQuestions && first && Number(skipped) === Number(first)) return this.complete(club, reply);
    // Who proved nothing gets no way in by this; their next sign-in shows the club.
    if (!userHash) return this.complete(club, reply);
    if (hasQuestions && this.hasForm()) {
      register.setJustReg(userHash, userAccountId, club.club);
      await this.become(userAccountId, userHash, club.club);
      await this.navigation.navigateRoot('/registrationForm/membership', {
        queryParams: { returnUrl: 'registrationForm/membership' },
      });
      return;
    }

    const isVerified = !!this.account.getCurrentUser().mobiles?.[0]?.mobileVerified;
    if (!isVerified) register.showChangeClub = false;
    if (!isVerified && this.isNative && reply.mobileNumber) {
      const { MobileConfirmationService } = await import('@app/sign-up/data/mobile-confirmation.service');
      return this.injector
        .get(MobileConfirmationService)
        .confirmMobileAndContinue(reply.mobileNumber, club.club);
    }
    const isIn = !this.waits(club);
    if (isIn && !this.isNative) return this.complete(club, reply);
    await this.become(userAccountId, userHash, club.club, isIn);
    register.clearJustReg();
    await this.account.setCurrentClubByCode(club.club);
    await this.navigation.navigateRoot(isIn ? '/app/dashboard' : '/club/waiting');
  }

  /** Signs in as the new member, unless they are already. */
  private async become(userAccountId: number, userHash: string, lastClubCode: string, remember = false) {
    const known = this.account.getCurrentUser().userAccountId;
    if (known === userAccountId) return this.account.getFreshUserDetails();
    if (known) await this.account.logout(true, false);
    await this.account.login({ userAccountId, userHash, lastClubCode, noPushTokens: false }, remember, false);
    const there = this.account.currentUser.pipe(filter((user) => user.userAccountId === userAccountId));
    await firstValueFrom(race(there, timer(PATIENCE)));
  }

  /** A child may wait though the club knows the parent. */
  private async complete({ club }: ClubRecord, { players }: RegistrationSaveResult): Promise<void> {
    const queryParams = players.some(({ waiting }) => waiting) ? { waits: true } : {};
    await this.navigation.navigateRoot(['/club/register', club, 'complete'], { queryParams });
  }

  /** Until the club has let them in. */
  private waits({ registrationSettings }: ClubRecord): boolean {
    const isOpen = registrationSettings?.waitingRoom === false || this.clubRegService.beenInvited;
    return this.account.waitingIsLive && !isOpen;
  }

  private hasForm(): boolean {
    return this.router.config.some(({ path }) => path?.startsWith('registrationForm'));
  }
}
