import { inject, Injector, Service } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isAdultMember, isWaiting } from '@common/members';
import { CRICKET } from '@common/sports';
import { wait } from '@common/wait';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';

/**
 * Decides whom to ask about Play-Cricket. First an administrator has to agree for the club, and then each member is
 * asked.
 */
export function whomToAsk(
  { sportCodeId, countryCode, registrationSettings }: ClubRecord,
  canSetUpClub: boolean,
): 'club' | 'member' | undefined {
  const isBritishCricketClub = sportCodeId === CRICKET && countryCode === 'GB';
  if (!isBritishCricketClub) return undefined;

  const hasClubAgreed = !!registrationSettings?.['ecbOptIn'];
  if (hasClubAgreed) return 'member';

  const hasClubRefused = !!registrationSettings?.['ecbOptOut'];
  return canSetUpClub && !hasClubRefused ? 'club' : undefined;
}

/**
 * Asks cricket clubs in Great Britain and their members to agree to the use of Play-Cricket. It asks only once while
 * the home page is open.
 */
@Service({ autoProvided: false })
export class PlayCricketCheckService {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly folders = inject(ClubFolderService);
  private readonly injector = inject(Injector);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);

  private ecbAdminDone = false;

  async askForConsent(user: CurrentUser, club: ClubRecord): Promise<void> {
    if (this.ecbAdminDone || !whomToAsk(club, true)) return;

    // Wait for the person's rights, which may not be loaded in the first seconds.
    const canSetUpClub = await this.rights.hasAnyRight('canSetUpClub');
    if (!whomToAsk(club, canSetUpClub)) return;

    // Load the club again, because somebody may have answered on another device.
    const updatedClub = await this.account.getLatestDravoVoucher(club.club);
    const whom = updatedClub && whomToAsk(updatedClub, canSetUpClub);
    if (!whom) return;
    if (whom === 'club' && (await this.isClubBeingSetUp())) return;

    await this.modals.whenAllOpened();
    const openModal = await this.modalController.getTop();
    // If another modal is open, ask the next time.
    if (!openModal) {
      await this.ecbAdmin(whom === 'member', user, updatedClub);
    }
  }

  /** Whether a new club is still being set up. Its questions come first, and may not be visible yet. */
  private async isClubBeingSetUp(): Promise<boolean> {
    const { NewClubSetupService } = await import('@app/sign-up/data/new-club-setup.service');
    const pendingStep = await this.injector.get(NewClubSetupService).pendingStep();
    return pendingStep !== undefined;
  }

  /** Asks the person for their own answer, or for the club's answer if `isUser` is false. */
  private async ecbAdmin(isUser: boolean, currentUser: CurrentUser, currentClub: ClubRecord): Promise<void> {
    if (this.ecbAdminDone || this.folders.getFolderCodeId()) return;

    this.ecbAdminDone = true;
    if (isUser && !(await this.canAskMember(currentUser, currentClub))) return;

    const { playCricketOptIn } = await import('@app/club/club.screens');
    const answer = await this.modals.open(
      playCricketOptIn,
      { isUser, currentClub, currentUser },
      { cssClass: 'small-modal', backdropDismiss: false },
    );
    if (answer !== 'yes') return;

    // The administrator is a member, too, so ask them for their own answer.
    this.ecbAdminDone = false;
    await wait(500);
    await this.ecbAdmin(true, currentUser, currentClub);
  }

  private async canAskMember(
    user: CurrentUser,
    { addressBookId, dravoVoucherId }: ClubRecord,
  ): Promise<boolean> {
    // Only ask adults, because the cricket board sends advertising.
    const isAdult = isAdultMember({ ...user, addressBookId });
    if (!isAdult || isWaiting(user)) return false;

    const hasAnswered = await this.hasAnswered(dravoVoucherId);
    return !hasAnswered;
  }

  private async hasAnswered(dravoVoucherId: ClubRecord['dravoVoucherId']): Promise<boolean> {
    const answers = await firstDefinedValue(this.attributes.hasAttribute(['ecbOptIn', 'ecbOptOut']));
    return !!answers && answers.some((answer) => answer.dravoVoucherId === dravoVoucherId);
  }
}
