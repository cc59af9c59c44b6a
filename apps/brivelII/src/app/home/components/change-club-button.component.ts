import { booleanAttribute, Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { MenuController } from '@ionic/angular/menu-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { OtherClubsService } from '../data/other-clubs.service';
import { changeClub } from '../home.screens';

/**
 * A button to switch to another club. It shows the number of new messages in the person's other clubs. People with only
 * one club don't see the button.
 */
@Component({
  selector: 'app-change-club-button',
  imports: [ionic, TranslatePipe],
  templateUrl: './change-club-button.component.html',
})
export class ChangeClubButtonComponent {
  private readonly userActions = inject(UserActionService);
  private readonly menu = inject(MenuController);
  private readonly modals = inject(ModalService);

  /** Shows a row that explains the switch instead of the button, until the person has used it once. */
  readonly prompt = input(false, { transform: booleanAttribute });

  protected readonly otherClubs = toSignal(inject(OtherClubsService).otherClubs, { requireSync: true });
  protected readonly notSeenSwitchPrompt = toSignal(
    this.userActions.hasAction('seenSwitchClubPrompt').pipe(map((seen) => seen === false)),
    { initialValue: false },
  );

  protected async changeClub(event: Event): Promise<void> {
    event.stopPropagation();
    if (this.notSeenSwitchPrompt()) {
      this.userActions.record('seenSwitchClubPrompt');
    }
    await this.menu.close();
    await this.modals.open(changeClub, {});
  }
}
