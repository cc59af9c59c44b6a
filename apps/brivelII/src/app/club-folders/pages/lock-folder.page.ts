import { Component, input, linkedSignal } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { SessionFolder } from '@common/wire/club-folders';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamLocksComponent } from '../components/team-locks.component';

@Component({
  selector: 'app-lock-folder',
  imports: [ionic, TeamLocksComponent, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [otherTitle]="'clubFolders.whoSees' | translate" [swipeClose]="false" />
    <ion-content>
      <p class="clip">{{ folder().folderName }}</p>
      <app-team-locks [(chosen)]="teams" />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(teams())">{{ 'Save' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class LockFolderPage extends ModalScreen<number[]> {
  readonly folder = input.required<SessionFolder>();

  protected readonly teams = linkedSignal(() => this.folder().contactLabelIds);
}
