import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';
import { firstValueFrom } from 'rxjs';
import { seasonOptIn } from '../home.screens';
import { FamilyService, type Person } from './family.service';
import { membersToAsk, membersWithoutAnswer } from './season-opt-in';

/** Asks which members of a family take part in the club's new season. */
@Service()
export class SeasonQuestionService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly family = inject(FamilyService);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly socket = inject(WebsocketService);

  /** The people and seasons for which somebody has chosen "Not now". They are asked again after the next start. */
  private readonly postponedQuestions = new Set<string>();

  isPostponed({ userAccountId }: CurrentUser, { requireOptInSeasonId }: ClubRecord): boolean {
    return this.postponedQuestions.has(`${userAccountId} ${requireOptInSeasonId}`);
  }

  /**
   * Asks the question if somebody in the family hasn't answered it. Returns false if there are still answers missing, for example
   * because another modal is open. Throws an error if the answers can't be loaded.
   */
  async askWhoTakesPart(currentUser: CurrentUser, currentClub: ClubRecord): Promise<boolean> {
    if ((currentClub.requireOptInSeasonId ?? 0) <= 0) return true;

    const family = await firstValueFrom(this.family.people);
    if (!membersWithoutAnswer(family, currentClub).length) return true;

    // Load the answers again, because people may have answered on another device.
    const contacts = await Promise.all(
      family.map((person) => this.addressBook.requestContact(person.userAccountId)),
    );
    const updatedFamily = contacts.filter((contact) => !!contact);
    if (!membersWithoutAnswer(updatedFamily, currentClub).length) return true;

    const { clubSeasons } = await this.socket.request('getAllClubSeasons', {});
    const season = clubSeasons.find(({ clubSeasonId }) => clubSeasonId === currentClub.requireOptInSeasonId);
    if (!season) return true;

    // The person may have left the club in the meantime.
    const isStillInClub = this.clubs.getCurrentClub().club === currentClub.club;
    if (!isStillInClub || (await this.modalController.getTop())) return false;

    return this.openQuestion(currentUser, currentClub, updatedFamily, season);
  }

  private async openQuestion(
    currentUser: CurrentUser,
    currentClub: ClubRecord,
    family: Person[],
    requireOptInSeason: ClubSeason,
  ): Promise<boolean> {
    const peopleNeedingOptIn = membersToAsk(family, currentClub);
    const isAnswered = await this.modals.open(
      seasonOptIn,
      { currentUser, currentClub, peopleNeedingOptIn, requireOptInSeason },
      { backdropDismiss: false },
    );
    if (!isAnswered) {
      this.postponedQuestions.add(`${currentUser.userAccountId} ${currentClub.requireOptInSeasonId}`);
    }
    return !!isAnswered;
  }
}
