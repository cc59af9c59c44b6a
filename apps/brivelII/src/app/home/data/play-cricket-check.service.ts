import { inject, Injectable, Injector } from '@angular/core';
import { playCricketOptIn } from '@app/club/club.screens';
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
  if (sportCodeId !== CRICKET || countryCode !== 'GB') return undefined;
  if (registrationSettings?.['ecbOptIn']) return 'member';
  return canSetUpClub && !registrationSettings?.['ecbOptOut'] ? 'club' : undefined;
}

/**
 * Asks cricket clubs in Great Britain and their members to agree to the use of Play-Cricket. It asks only once while
 * the home page is open.
 */
@Injectable()
export class PlayCricketCheckService {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly folders = inject(ClubFolderService);
  private readonly injector = inject(Injector);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);

  private ecbAdminDone = false;

  async run(user: CurrentUser, club: ClubRecord): Promise<void> {
    if (this.ecbAdminDone || !whomToAsk(club, true)) return;

    // Wait for the person's rights, which may not be loaded in the first seconds.
    const canSetUpClub = await this.rights.hasAnyRight('canSetUpClub');
    if (!whomToAsk(club, canSetUpClub)) return;

    // Load the club again, because somebody may have answered on another device.
    const latest = await this.account.getLatestDravoVoucher(club.club);
    const whom = latest && whomToAsk(latest, canSetUpClub);
    if (whom === 'club' && (await this.isBeingSetUp())) return;

    await this.modals.whenAllOpened();
    // If another modal is open, ask the next time.
    if (whom && !(await this.modalController.getTop())) {
      await this.ecbAdmin(whom === 'member', user, latest);
    }
  }

  /** Whether a new club is still being set up. Its questions come first, and may not be visible yet. */
  private async isBeingSetUp(): Promise<boolean> {
    const { NewClubSetupService } = await import('@app/sign-up/data/new-club-setup.service');
    return (await this.injector.get(NewClubSetupService).pendingStep()) !== undefined;
  }

  private async ecbAdmin(isUser: boolean, currentUser: CurrentUser, currentClub: ClubRecord): Promise<void> {
    if (this.ecbAdminDone || this.folders.getFolderCodeId()) return;

    this.ecbAdminDone = true;
    const { addressBookId } = currentClub;
    // Only ask adults, because the cricket board sends advertising.
    if (isUser && !isAdultMember({ ...currentUser, addressBookId })) return;
    if (isUser && (isWaiting(currentUser) || (await this.hasAnswered(currentClub)))) return;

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

  private async hasAnswered({ dravoVoucherId }: ClubRecord): Promise<boolean> {
    const rows = await firstDefinedValue(this.attributes.hasAttribute(['ecbOptIn', 'ecbOptOut']));
    return !!rows && rows.some((row) => row.dravoVoucherId === dravoVoucherId);
  }
}
