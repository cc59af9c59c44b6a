import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { isTemplateClub } from '@common/registration-options';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { Placed } from './form-questions';
import { withoutTags } from './question-text';

type Show = (changed: Partial<RegistrationOption>) => void;

/** What administrators do with a question in a list: switch it on and off, and move it. */
@Injectable({ providedIn: 'root' })
export class QuestionListService {
  private readonly language = inject(LanguageService);
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  /** Undefined where this club has nothing to switch. Only who makes the product switches what it suggests. */
  liveOf({ clubOption, isLive }: RegistrationOption, club: ClubRecord): boolean | undefined {
    if (clubOption) return clubOption.isLive;
    return isTemplateClub(club) ? !!isLive : undefined;
  }

  /** What the product suggests is one of the club's questions from then on. */
  takeUp({ registrationOptionId }: RegistrationOption): Promise<RegistrationOption | false> {
    return this.ros.linkRegistrationOption(registrationOptionId, false, 'ALL');
  }

  /** The list shows it at once, and as it was when the server refused. */
  async makeLive(question: RegistrationOption, isLive: boolean, show: Show): Promise<void> {
    if (!question.clubOption) {
      void this.toasts.presentToast('regForms.toggleSuggestion');
    }
    await this.switch(question, isLive, show);
  }

  /** What went wrong is said once, with the questions that stay off. */
  async makeAllLive(
    questions: readonly RegistrationOption[],
    show: (id: number, changed: Partial<RegistrationOption>) => void,
  ): Promise<void> {
    const reasons = new Set<string>();
    const toasts = { presentToast: async (reason: string) => void reasons.add(reason) };
    const done = await Promise.all(
      questions.map((question) =>
        this.switch(question, true, (changed) => show(question.registrationOptionId, changed), toasts),
      ),
    );
    const left = questions.filter((_, at) => !done[at]);
    if (!left.length) return;

    const titles = left.map(({ title, description }) => title || withoutTags(description)).join(', ');
    const said = this.language.text('regForms.stillOff', { titles });
    void this.toasts.presentToastWithOptions(said, [...reasons].join(' '));
  }

  /** False when it stays as it was. */
  private async switch(
    { clubOption, registrationOptionId }: RegistrationOption,
    isLive: boolean,
    show: Show,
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

  /** Saves where a question was dropped. `place` says it of any list in which that happened. */
  async reorder(
    { wish }: Placed,
    place: (options: readonly RegistrationOption[]) => Placed | undefined,
  ): Promise<RegistrationOption[] | false> {
    const saved = await this.ros.reorder(wish);
    // What was only suggested is taken up by that, and doesn't move yet.
    const again = saved && wish.orderIndex === undefined ? place(saved) : undefined;
    return again ? (await this.ros.reorder(again.wish)) || saved : saved;
  }
}
