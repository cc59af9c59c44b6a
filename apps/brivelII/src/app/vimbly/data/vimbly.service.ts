import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { ModalService } from '@app/shared/modal.service';
import { vimblyFeedback } from '../vimbly.screens';

/** What the screens for posts share. */
@Injectable({ providedIn: 'root' })
export class VimblyService {
  private readonly modals = inject(ModalService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly injector = inject(Injector);

  /** Beside what was tapped. */
  async feedback(event: Event): Promise<void> {
    const answer = await this.modals.open(vimblyFeedback, {}, { at: event });
    if (answer === 'contact') await this.slots.find(({ support }) => support)?.support?.(this.injector);
  }
}
