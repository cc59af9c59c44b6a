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

/** Asks who of a family stays for the season that the club has begun. */
@Injectable({ providedIn: 'root' })
export class SeasonQuestionService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly family = inject(FamilyService);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly wss = inject(WebsocketService);

  /** The seasons for which somebody chose "Not now". They are asked again after the next start of the app. */
  private readonly putOff = new Set<string>();

  isPutOff({ userAccountId }: CurrentUser, { requireOptInSeasonId }: ClubRecord): boolean {
    return this.putOff.has(`${userAccountId} ${requireOptInSeasonId}`);
  }

  /**
   * With another question on the screen it waits for the next time. False while somebody still has to answer, and fails
   * when nobody can say.
   */
  async ask(currentUser: CurrentUser, currentClub: ClubRecord): Promise<boolean> {
    if ((currentClub.requireOptInSeasonId ?? 0) <= 0) return true;

    const known = await firstValueFrom(this.family.people);
    if (!withoutAnswer(known, currentClub).length) return true;

    // They may have answered on another device, or just before this start.
    const fresh = await Promise.all(known.map((one) => this.addressBook.readContact(one.userAccountId)));
    const people = fresh.filter((one) => !!one);
    if (!withoutAnswer(people, currentClub).length) return true;

    const { clubSeasons } = await this.wss.request('getAllClubSeasons', {});
    const season = clubSeasons.find(({ clubSeasonId }) => clubSeasonId === currentClub.requireOptInSeasonId);
    if (!season) return true;

    // The club may have taken the family out meanwhile.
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
