/*
 * Shows the actions that are possible for an event and closes with the one that is tapped. The
 * parent passes flags, from which `options` works out the visible actions. `isDisabled` can still
 * block some of those, which then stay in the menu but can't be tapped.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { EventOption } from '../data/open-event-options';

/**
 * The `Record` type demands an icon for each `EventOption`. A new option therefore won't compile
 * until it is added both here and in `isVisible`.
 */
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
        <ion-item button [detail]="false" [disabled]="isDisabled(option)" (click)="close(option)">
          <ion-icon slot="start" [name]="icons[option]" />
          <ion-label>{{ 'event.options.' + option | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class OpenEventOptionsMenuComponent extends ModalScreen<EventOption> {
  /**
   * This flag and the ones below default to false, so an action stays hidden unless the parent
   * allows it.
   */
  readonly isManager = input(false);
  readonly hasUserData = input(false);
  readonly showPromote = input(false);
  readonly showVimbly = input(false);
  readonly showWriteReport = input(false);
  readonly showPlayCricket = input(false);
  readonly showFAFullTime = input(false);
  readonly showDuplicate = input(false);
  /** True if the result was already looked up on the league's website. This can be done only once. */
  readonly plCricketDisabled = input(false);

  protected readonly icons = icons;
  /**
   * A manager with no other flag set gets `editEvent` and `message`. Somebody who isn't a manager
   * can get only `promote`, `writeReport`, `vimbly` and `duplicate`, each by its own flag.
   */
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
    // `Object.keys` returns these keys in the order in which they are written, so the order in
    // `isVisible` is the order in the menu.
    const allOptions = Object.keys(isVisible) as EventOption[];
    return allOptions.filter((option) => isVisible[option]);
  });

  protected isDisabled(option: EventOption): boolean {
    // One flag blocks both lookups. The other actions are never disabled.
    const looksUpResult = option === 'playCricket' || option === 'fullTime';
    return looksUpResult && this.plCricketDisabled();
  }
}
