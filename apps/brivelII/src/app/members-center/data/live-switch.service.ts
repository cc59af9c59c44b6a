import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { isTemplateClub } from '@common/registration-options';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';

/** Switches the questions of a club on and off, and, for who makes the product, what all clubs are offered. */
@Injectable({ providedIn: 'root' })
export class LiveSwitchService {
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);

  /** Undefined where this club has nothing to switch. */
  liveOf({ clubOption, isLive }: RegistrationOption, club: ClubRecord): boolean | undefined {
    if (clubOption) return clubOption.isLive;
    return isTemplateClub(club) ? !!isLive : undefined;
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
}
