/*
 * Offers a club to the person and takes them there once they have chosen a target in it. The
 * prompt is itself a modal, so it closes together with the others before the switch starts.
 */
import { Component, inject, input } from '@angular/core';
import { ClubSwitchService, type ClubTarget } from '@app/home/data/club-switch.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-new-club-prompt',
  imports: [ionic, ClubCrestComponent, TranslatePipe],
  templateUrl: './new-club-prompt.component.html',
  styleUrl: './new-club-prompt.component.css',
})
export class NewClubPromptComponent extends ModalScreen<void> {
  private readonly clubSwitch = inject(ClubSwitchService);
  private readonly modals = inject(ModalService);

  readonly club = input.required<ClubRecord>();

  protected async selectClub(target: ClubTarget): Promise<void> {
    // Close all modals first. If one of them has an unsaved text, the person can decide to stay.
    const areModalsClosed = await this.modals.dismissAll();
    // If a modal stays open, nothing is switched: the person keeps their unsaved text and remains
    // in the current club.
    if (areModalsClosed) {
      await this.clubSwitch.switchTo(this.club(), target);
    }
  }
}
