/*
 * Derives the menu rows from the kind of item and emits the action of the clicked row; the parent
 * has to carry it out.
 */
import { Component, computed, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { FileMenuAction } from '../data/folder-editing.service';

interface MenuEntry {
  action: FileMenuAction;
  icon: string;
  /**
   * A translation key, not the text itself, because the template pipes it through `translate`.
   */
  text: string;
}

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
    // The order of the pushes is the order on screen. A folder gets share, rename, lock, move and
    // delete; a file or media item gets only share, move and delete. Each action may occur once,
    // since the template tracks rows by it.
    const entries: MenuEntry[] = [{ action: 'share', icon: 'megaphone-outline', text: 'clubFolders.share' }];
    if (isFolder) {
      entries.push(
        { action: 'rename', icon: 'create-outline', text: 'clubFolders.rename' },
        { action: 'lock', icon: 'lock-closed-outline', text: 'clubFolders.whoSees' },
      );
    }
    const moveText = isFolder ? 'clubFolders.moveFolder' : 'clubFolders.moveFile';
    entries.push(
      { action: 'move', icon: 'arrow-redo-outline', text: moveText },
      { action: 'delete', icon: 'trash-outline', text: 'Delete' },
    );
    return entries;
  });
}
