import { Component, computed, input, output } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import {
  arrowRedoOutline,
  createOutline,
  lockClosedOutline,
  megaphoneOutline,
  trashOutline,
} from 'ionicons/icons';
import type { FileMenuAction } from '../data/folder-editing.service';

/** What can be done with a folder or a file. Only folders have a name and locks of their own. */
@Component({
  selector: 'app-file-menu-popover',
  imports: [IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-list>
      @for (entry of entries(); track entry.action) {
        <ion-item button [detail]="false" (click)="chosen.emit(entry.action)">
          <ion-icon slot="start" [name]="entry.icon" />
          <ion-label>{{ entry.text | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class FileMenuPopoverComponent {
  readonly type = input.required<'folder' | 'file' | 'media'>();
  readonly chosen = output<FileMenuAction>();

  protected readonly entries = computed(() => {
    const isFolder = this.type() === 'folder';
    const own: { action: FileMenuAction; icon: string; text: string }[] = [
      { action: 'rename', icon: 'create-outline', text: 'clubFolders.rename' },
      { action: 'lock', icon: 'lock-closed-outline', text: 'clubFolders.whoSees' },
    ];
    return [
      { action: 'share' as const, icon: 'megaphone-outline', text: 'clubFolders.share' },
      ...(isFolder ? own : []),
      {
        action: 'move' as const,
        icon: 'arrow-redo-outline',
        text: isFolder ? 'clubFolders.moveFolder' : 'clubFolders.moveFile',
      },
      { action: 'delete' as const, icon: 'trash-outline', text: 'Delete' },
    ];
  });

  constructor() {
    addIcons({ arrowRedoOutline, createOutline, lockClosedOutline, megaphoneOutline, trashOutline });
  }
}
