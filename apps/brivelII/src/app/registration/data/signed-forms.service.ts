import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ClubService } from '@app/session/data/club.service';
import { filterQuestions } from '@common/registration-questions';
import type { RegistrationAnswer } from '@common/wire/registration';
import { ClubRegistrationOptionsService } from './club-registration-options.service';

/** Finds out which members have completed the registration form, which means that they have signed its declarations. */
@Service()
export class SignedFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  /**
   * Loads the ids of members who have signed the form. Returns undefined if a request fails, and false if there is
   * nothing to sign. In both cases the person sees the reason.
   */
  async loadSignedMemberIds(): Promise<ReadonlySet<number> | false | undefined> {
    const answers = await this.registration.clubRegistrationOptionAnswers(ALL_QUESTIONS, 'DECLARATION');
    if (!answers) return undefined;

    const signedIds = signedMemberIds(answers.registrationOptionValues);
    if (signedIds.size) return signedIds;

    const questions = await this.registration.getClubRegistrationOptions(this.clubs.getCurrentClub());
    if (!questions) return undefined;

    const liveQuestions = filterQuestions(questions, { live: true });
    const hasDeclarations = liveQuestions.some(({ type }) => type === 'DECLARATION');
    if (hasDeclarations) return signedIds;

    this.explainMissingDeclarations();
    return false;
  }

  private explainMissingDeclarations(): void {
    const text = (key: string) => this.language.text(`membersCenter.forms.${key}`);
    void this.alerts.showMessage(
      'membersCenter.forms.none',
      markup`${text('noneBefore')} <b>${text('declarations')}</b> ${text('noneAfter')}`,
    );
  }
}

/** Requests the answers to all questions of a type, in place of a question's id. */
export const ALL_QUESTIONS = -1;

/** The ids of members who have signed a declaration. The form can also be saved without signing it. */
export function signedMemberIds(answers: readonly RegistrationAnswer[]): Set<number> {
  const isSigned = ({ booleanValue, userValue: signerId = 0 }: RegistrationAnswer) =>
    !!booleanValue && signerId > 0;
  return new Set(answers.filter(isSigned).map(({ userAccountId }) => userAccountId));
}
