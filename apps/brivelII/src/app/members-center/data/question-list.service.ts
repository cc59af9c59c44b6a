import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { isTemplateClub } from '@common/registration-options';
import type { ClubRegistrationOption, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { ReorderedQuestions } from './form-questions';
import { markupToLine } from './question-text';

type ShowChange = (changed: Partial<RegistrationOption>) => void;

/** Switches questions in a list on and off, and moves them. */
@Service()
export class QuestionListService {
  private readonly language = inject(LanguageService);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  /**
   * Whether a question is switched on. Undefined for suggestions, which only Brivel's own club can switch on and off.
   */
  isSwitchedOn({ clubOption, isLive }: RegistrationOption, club: ClubRecord): boolean | undefined {
    if (clubOption) return clubOption.isLive;

    const canSwitchSuggestions = isTemplateClub(club);
    return canSwitchSuggestions ? !!isLive : undefined;
  }

  /** Adds a suggested question to those of the club. */
  addSuggestion({ registrationOptionId }: RegistrationOption): Promise<RegistrationOption | false> {
    return this.registrationOptions.linkRegistrationOption(registrationOptionId, false, 'ALL');
  }

  /**
   * Switches a question on or off. The list shows this immediately, and returns to the old state if the server refuses.
   */
  async switchQuestion(question: RegistrationOption, isLive: boolean, showChange: ShowChange): Promise<void> {
    const isSuggestion = !question.clubOption;
    if (isSuggestion) {
      void this.toasts.presentToast('regForms.toggleSuggestion');
    }
    await this.saveLiveState(question, isLive, showChange);
  }

  /** Switches several questions on. If some of them fail, one message shows their names and the reasons. */
  async switchAllOn(
    questions: readonly RegistrationOption[],
    showChange: (id: number, changed: Partial<RegistrationOption>) => void,
  ): Promise<void> {
    const errors = new Set<string>();
    // Collects the errors, which would otherwise be shown one after another.
    const errorCollector = {
      presentToast: async (error: string) => {
        errors.add(error);
      },
    };
    const switchOn = (question: RegistrationOption) => {
      const { registrationOptionId } = question;
      const showQuestion: ShowChange = (changed) => showChange(registrationOptionId, changed);
      return this.saveLiveState(question, true, showQuestion, errorCollector);
    };
    const results = await Promise.all(questions.map(switchOn));
    const failedQuestions = questions.filter((_, index) => !results[index]);
    if (!failedQuestions.length) return;

    const titles = failedQuestions.map(({ title, description }) => title || markupToLine(description));
    const message = this.language.text('regForms.stillOff', { titles: titles.join(', ') });
    void this.toasts.presentToastWithOptions(message, [...errors].join(' '));
  }

  /** Saves whether a question is switched on. Returns false if the server refuses the change. */
  private async saveLiveState(
    { clubOption, registrationOptionId }: RegistrationOption,
    isLive: boolean,
    showChange: ShowChange,
    toasts?: Pick<ToastService, 'presentToast'>,
  ): Promise<boolean> {
    if (clubOption) return this.saveLiveStateForClub(clubOption, isLive, showChange, toasts);

    showChange({ isLive });
    const request = { registrationOptionId, isLive };
    const answer = await this.registrationOptions.toggleLive('registrationOptionLive', request, toasts);
    const isSaved = answer !== false;
    if (!isSaved) {
      showChange({ isLive: !isLive });
    }
    return isSaved;
  }

  private async saveLiveStateForClub(
    clubOption: ClubRegistrationOption,
    isLive: boolean,
    showChange: ShowChange,
    toasts?: Pick<ToastService, 'presentToast'>,
  ): Promise<boolean> {
    showChange({ clubOption: { ...clubOption, isLive } });
    const { clubRegistrationOptionId } = clubOption;
    const request = { clubRegistrationOptionId, isLive };
    const savedOption = await this.registrationOptions.toggleLive(
      'clubRegistrationOptionLive',
      request,
      toasts,
    );
    const previousOption = { ...clubOption };
    showChange({ clubOption: savedOption || previousOption });
    return !!savedOption;
  }

  /** Saves the new position of a question. `repeatMove` repeats the move in the list that the server returns. */
  async saveOrder(
    { request }: ReorderedQuestions,
    repeatMove: (questions: readonly RegistrationOption[]) => ReorderedQuestions | undefined,
  ): Promise<RegistrationOption[] | false> {
    const savedQuestions = await this.registrationOptions.reorder(request);
    const wasSuggestion = request.orderIndex === undefined;
    if (!savedQuestions || !wasSuggestion) return savedQuestions;

    // The first request has only added the suggestion to the questions of the club. A second one has to move it.
    const secondMove = repeatMove(savedQuestions);
    if (!secondMove) return savedQuestions;

    const movedQuestions = await this.registrationOptions.reorder(secondMove.request);
    return movedQuestions || savedQuestions;
  }
}
