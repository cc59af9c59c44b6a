import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';
import { firstValueFrom } from 'rxjs';
import { seasonOptIn } from '../home.screens';
import { FamilyService } from './family.service';
import { membersToAsk, withoutAnswer } from './season-opt-in';

/** Asks which members of a family take part in the club's new season. */
@Injectable({ providedIn: 'root' })
export class SeasonQuestionService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly family = inject(FamilyService);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly wss = inject(WebsocketService);

  /** The people and seasons for which somebody has chosen "Not now". They are asked again after the next start. */
  private readonly putOff = new Set<string>();

  isPutOff({ userAccountId }: CurrentUser, { requireOptInSeasonId }: ClubRecord): boolean {
    return this.putOff.has(`${userAccountId} ${requireOptInSeasonId}`);
  }

  /**
   * Asks the question if somebody hasn't answered it. Returns false if there are still answers missing, for example
   * because another modal is open. Throws an error if the answers can't be loaded.
   */
  async ask(currentUser: CurrentUser, currentClub: ClubRecord): Promise<boolean> {
    if ((currentClub.requireOptInSeasonId ?? 0) <= 0) return true;

    const known = await firstValueFrom(this.family.people);
    if (!withoutAnswer(known, currentClub).length) return true;

    // Load the answers again, because people may have answered on another device.
    const fresh = await Promise.all(known.map((one) => this.addressBook.requestContact(one.userAccountId)));
    const people = fresh.filter((one) => !!one);
    if (!withoutAnswer(people, currentClub).length) return true;

    const { clubSeasons } = await this.wss.request('getAllClubSeasons', {});
    const season = clubSeasons.find(({ clubSeasonId }) => clubSeasonId === currentClub.requireOptInSeasonId);
    if (!season) return true;

    // The person may have left the club in the meantime.
    const isThere = this.clubs.getCurrentClub().club === currentClub.club;
    if (!isThere || (await this.modalController.getTop())) return false;

    const peopleNeedingOptIn = membersToAsk(people, currentClub);
    const isAnswered = await this.modals.open(
      seasonOptIn,
      { currentUser, currentClub, peopleNeedingOptIn, requireOptInSeason: season },
      { backdropDismiss: false },
    );
    if (!isAnswered) {
      this.putOff.add(`${currentUser.userAccountId} ${currentClub.requireOptInSeasonId}`);
    }
    return !!isAnswered;
  }
}
