import { Component, inject, input } from '@angular/core';
import { ClubSwitchService, type ClubTarget } from '@app/home/data/club-switch.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import {
  chatbubblesOutline,
  chevronForward,
  closeOutline,
  notificationsOutline,
  repeatOutline,
} from 'ionicons/icons';

@Component({
  selector: 'app-new-club-prompt',
  imports: [ClubCrestComponent, IonButton, IonButtons, IonIcon, IonTitle, IonToolbar, TranslatePipe],
  templateUrl: './new-club-prompt.component.html',
  styleUrl: './new-club-prompt.component.css',
})
export class NewClubPromptComponent extends ModalScreen<void> {
  private readonly clubs = inject(ClubSwitchService);

  readonly club = input.required<ClubRecord>();

  constructor() {
    super();
    addIcons({ chatbubblesOutline, chevronForward, closeOutline, notificationsOutline, repeatOutline });
  }

  protected async selectClub(target: ClubTarget): Promise<void> {
    await this.close();
    await this.clubs.switchTo(this.club(), target);
  }
}
