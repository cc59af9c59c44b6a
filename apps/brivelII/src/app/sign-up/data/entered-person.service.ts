import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { fullName, normalisedBirthday } from '@common/members';
import { type Described, mayBeSamePerson } from '@common/same-person';
import type { CurrentUser } from '@common/wire/session';

/** Clubs often enter a child with a parent's address. This asks the parent who they are. */
@Service()
export class EnteredPersonService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);

  /**
   * Asks whether somebody is the person whom the club has entered with their address. Returns undefined if there is no
   * need to ask. `guardian` means that they answer for this person.
   */
  async askWhoItIs(
    { address }: CurrentUser,
    ownDetails: Described,
  ): Promise<'self' | 'guardian' | 'later' | undefined> {
    const { enteredPerson } = address ?? {};
    if (!enteredPerson || mayBeSamePerson(enteredPerson, ownDetails)) return undefined;

    // The club may have entered a nickname.
    const birthday = normalisedBirthday(enteredPerson.dob);
    if (birthday && birthday === normalisedBirthday(ownDetails.dob)) return undefined;

    const names = {
      club: this.clubs.getCurrentClub().title,
      name: fullName(enteredPerson),
      firstName: enteredPerson.firstName,
    };
    const text = (key: string) => this.language.text(`completeProfile.isThisYou.${key}`, names);
    const answer = await this.alerts.ask(
      text('title'),
      text('text'),
      { self: text('self'), guardian: text('guardian') },
      { cancelText: 'completeProfile.later', backdropDismiss: false },
    );
    return answer ?? 'later';
  }
}
