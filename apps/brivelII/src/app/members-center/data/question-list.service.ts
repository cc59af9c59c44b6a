import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { isTemplateClub } from '@common/registration-options';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { Placed } from './form-questions';

/** What administrators do with a question in a list: switch it on and off, and move it. */
@Injectable({ providedIn: 'root' })
export class QuestionListService {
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
  async makeLive(
    { clubOption, registrationOptionId }: RegistrationOption,
    isLive: boolean,
    show: (changed: Partial<RegistrationOption>) => void,
  ): Promise<void> {
    if (!clubOption) {
      void this.toasts.presentToast('regForms.toggleSuggestion');
      show({ isLive });
      const answer = await this.ros.toggleLive('registrationOptionLive', { registrationOptionId, isLive });
      if (answer === false) show({ isLive: !isLive });
      return;
    }
    show({ clubOption: { ...clubOption, isLive } });
    const { clubRegistrationOptionId } = clubOption;
    const saved = await this.ros.toggleLive('clubRegistrationOptionLive', {
      clubRegistrationOptionId,
      isLive,
    });
    show({ clubOption: saved || { ...clubOption } });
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
