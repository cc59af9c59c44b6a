import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { ClubService } from '@app/session/data/club.service';
import { filterQuestions } from '@common/registration-questions';
import type { RegistrationAnswer } from '@common/wire/registration';

/** Finds out who has completed the registration form. It ends with declarations that have to be signed. */
@Injectable({ providedIn: 'root' })
export class SignedFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  /**
   * The ids of members who have signed. Undefined if the request fails, and false if there is nothing to sign. In both
   * cases the person sees the reason.
   */
  async whoSigned(): Promise<ReadonlySet<number> | false | undefined> {
    const answer = await this.registration.clubRegistrationOptionAnswers(-1, 'DECLARATION');
    if (!answer) return undefined;

    const signed = signers(answer.registrationOptionValues);
    if (signed.size) return signed;

    const questions = await this.registration.getClubRegistrationOptions(this.clubs.getCurrentClub());
    if (!questions) return undefined;
    // In a new club, nobody has signed the form yet.
    if (filterQuestions(questions, { live: true }).some(({ type }) => type === 'DECLARATION')) return signed;

    const text = (key: string) => this.language.text(`membersCenter.forms.${key}`);
    void this.alerts.showMessage(
      'membersCenter.forms.none',
      markup`${text('noneBefore')} <b>${text('declarations')}</b> ${text('noneAfter')}`,
    );
    return false;
  }
}

/** The members who have really signed a declaration. The form can also be saved without this. */
export const signers = (answers: readonly RegistrationAnswer[]): Set<number> =>
  new Set(
    answers
      .filter(({ booleanValue, userValue = 0 }) => booleanValue && userValue > 0)
      .map(({ userAccountId }) => userAccountId),
  );
