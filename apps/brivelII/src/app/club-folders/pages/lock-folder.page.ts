/*
 * Lets a person change which teams are selected for an existing folder. The choice lives in
 * `teamIds`, and the save button closes the modal with that list of ids; storing it is left to the
 * opener.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { SessionFolder } from '@common/wire/club-folders';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamLocksComponent } from '../components/team-locks.component';

@Component({
  selector: 'app-lock-folder',
  imports: [ionic, ModalHeadComponent, TeamLocksComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'clubFolders.whoSees' | translate" />
    <ion-content>
      <p class="clip">{{ folder().folderName }}</p>
      <app-team-locks [parentId]="folder().parentSessionFolderId" [(selectedIds)]="teamIds" />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(teamIds())">{{ 'Save' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class LockFolderPage extends ModalScreen<number[]> {
  readonly folder = input.required<SessionFolder>();

  /**
   * Starts from the folder's present labels. The two-way binding replaces the value, and a
   * different `folder` input resets it.
   */
  protected readonly teamIds = linkedSignal(() => this.folder().contactLabelIds);
}
