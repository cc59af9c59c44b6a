import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { isTemplateClub } from '@common/registration-options';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { ReorderedQuestions } from './form-questions';
import { markupToLine } from './question-text';

type ShowChange = (changed: Partial<RegistrationOption>) => void;

/** Switches questions in a list on and off, and moves them. */
@Injectable({ providedIn: 'root' })
export class QuestionListService {
  private readonly language = inject(LanguageService);
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  /**
   * Whether a question is switched on. Undefined for suggestions, which only Brivel's own club can switch on and off.
   */
  liveState({ clubOption, isLive }: RegistrationOption, club: ClubRecord): boolean | undefined {
    if (clubOption) return clubOption.isLive;
    return isTemplateClub(club) ? !!isLive : undefined;
  }

  /** Adds a suggested question to those of the club. */
  addSuggestion({ registrationOptionId }: RegistrationOption): Promise<RegistrationOption | false> {
    return this.ros.linkRegistrationOption(registrationOptionId, false, 'ALL');
  }

  /**
   * Switches a question on or off. The list shows this immediately, and returns to the old state if the server refuses.
   */
  async switchQuestion(question: RegistrationOption, isLive: boolean, show: ShowChange): Promise<void> {
    if (!question.clubOption) {
      void this.toasts.presentToast('regForms.toggleSuggestion');
    }
    await this.saveLiveState(question, isLive, show);
  }

  /** Switches several questions on. If some of them fail, one message shows their names and the reasons. */
  async switchAllOn(
    questions: readonly RegistrationOption[],
    show: (id: number, changed: Partial<RegistrationOption>) => void,
  ): Promise<void> {
    const reasons = new Set<string>();
    const toasts = { presentToast: async (reason: string) => void reasons.add(reason) };
    const done = await Promise.all(
      questions.map((question) =>
        this.saveLiveState(question, true, (changed) => show(question.registrationOptionId, changed), toasts),
      ),
    );
    const left = questions.filter((_, at) => !done[at]);
    if (!left.length) return;

    const titles = left.map(({ title, description }) => title || markupToLine(description)).join(', ');
    const said = this.language.text('regForms.stillOff', { titles });
    void this.toasts.presentToastWithOptions(said, [...reasons].join(' '));
  }

  /** Saves whether a question is switched on. Returns false if the server refuses the change. */
  private async saveLiveState(
    { clubOption, registrationOptionId }: RegistrationOption,
    isLive: boolean,
    show: ShowChange,
    toasts?: Pick<ToastService, 'presentToast'>,
  ): Promise<boolean> {
    if (!clubOption) {
      show({ isLive });
      const fields = { registrationOptionId, isLive };
      const answer = await this.ros.toggleLive('registrationOptionLive', fields, toasts);
      if (answer === false) {
        show({ isLive: !isLive });
      }
      return answer !== false;
    }

    show({ clubOption: { ...clubOption, isLive } });
    const fields = { clubRegistrationOptionId: clubOption.clubRegistrationOptionId, isLive };
    const saved = await this.ros.toggleLive('clubRegistrationOptionLive', fields, toasts);
    show({ clubOption: saved || { ...clubOption } });
    return !!saved;
  }

  /** Saves the new position of a question. `place` repeats the move in the list that the server returns. */
  async saveOrder(
    { request }: ReorderedQuestions,
    place: (options: readonly RegistrationOption[]) => ReorderedQuestions | undefined,
  ): Promise<RegistrationOption[] | false> {
    const saved = await this.ros.reorder(request);
    // If the question was only a suggestion, the first request has added it to those of the club. A second one has to
    // move it.
    const again = saved && request.orderIndex === undefined ? place(saved) : undefined;
    return again ? (await this.ros.reorder(again.request)) || saved : saved;
  }
}
