import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { EventOption } from '../data/open-event-options';

const icons: Record<EventOption, string> = {
  editEvent: 'create-outline',
  playCricket: 'sync-outline',
  fullTime: 'sync-outline',
  manageEvent: 'people-outline',
  promote: 'megaphone-outline',
  writeReport: 'newspaper-outline',
  vimbly: 'images-outline',
  message: 'chatbubbles-outline',
  duplicate: 'copy-outline',
};

/** A menu with actions for the open event. It closes with the chosen action. */
@Component({
  selector: 'app-open-event-options-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (option of options(); track option) {
        <ion-item button [detail]="false" [disabled]="isDisabled(option)" (click)="choose(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'event.options.' + option | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class OpenEventOptionsMenuComponent {
  private readonly popovers = inject(PopoverController);

  readonly isManager = input(false, { transform: booleanAttribute });
  readonly hasUserData = input(false, { transform: booleanAttribute });
  readonly showPromote = input(false, { transform: booleanAttribute });
  readonly showVimbly = input(false, { transform: booleanAttribute });
  readonly showWriteReport = input(false, { transform: booleanAttribute });
  readonly showPlayCricket = input(false, { transform: booleanAttribute });
  readonly showFAFullTime = input(false, { transform: booleanAttribute });
  readonly showDuplicate = input(false, { transform: booleanAttribute });
  /** True if the result was already looked up on the league's website. This can be done only once. */
  readonly plCricketDisabled = input(false, { transform: booleanAttribute });

  protected readonly icons = icons;
  protected readonly options = computed(() => {
    const isManager = this.isManager();
    const isVisible: Record<EventOption, boolean> = {
      editEvent: isManager,
      playCricket: isManager && this.showPlayCricket(),
      fullTime: isManager && this.showFAFullTime(),
      manageEvent: isManager && this.hasUserData(),
      promote: this.showPromote(),
      writeReport: this.showWriteReport(),
      vimbly: this.showVimbly(),
      message: isManager,
      duplicate: this.showDuplicate(),
    };
    const allOptions = Object.keys(isVisible) as EventOption[];
    return allOptions.filter((option) => isVisible[option]);
  });

  protected isDisabled(option: EventOption): boolean {
    const looksUpResult = option === 'playCricket' || option === 'fullTime';
    return looksUpResult && this.plCricketDisabled();
  }

  protected async choose(option: EventOption): Promise<void> {
    await this.popovers.dismiss(option, 'done');
  }
}
