import { Component, computed, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { FileMenuAction } from '../data/folder-editing.service';

/** The menu of a folder or file. Only folders can be renamed and locked. */
@Component({
  selector: 'app-file-menu-popover',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (entry of entries(); track entry.action) {
        <ion-item button [detail]="false" (click)="actionSelected.emit(entry.action)">
          <ion-icon slot="start" [name]="entry.icon" />
          <ion-label>{{ entry.text | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class FileMenuPopoverComponent {
  readonly type = input.required<'folder' | 'file' | 'media'>();
  readonly actionSelected = output<FileMenuAction>();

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
}
