import { Component, computed, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { memberToolIcons } from '../data/member-tool-icons';
import type { MemberTool } from '../data/member-tools';
import type { ToolChoice } from '../members-center.screens';

/** The menu of tools for the table of members. */
@Component({
  selector: 'app-member-tools',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'membersCenter.toolsTitle' | translate" />
    <ion-content>
      @for (tool of mainTools(); track tool.action) {
        <ion-button expand="block" fill="outline" (click)="chooseTool(tool)">
          <ion-icon slot="start" [name]="tool.icon" aria-hidden="true" />
          {{ 'membersCenter.tools.' + tool.action | translate }}
        </ion-button>
      }
      @for (group of toolGroups(); track group.name) {
        <section>
          <h2 class="head">{{ 'membersCenter.groups.' + group.name | translate }}</h2>
          <ion-list>
            @for (tool of group.tools; track tool.action) {
              <ion-item button [detail]="false" (click)="chooseTool(tool)">
                <ion-icon slot="start" [name]="tool.icon" aria-hidden="true" />
                <ion-label>{{ 'membersCenter.tools.' + tool.action | translate }}</ion-label>
              </ion-item>
            }
            @if (group.name === 'general' && hasVersions()) {
              <ion-item button [detail]="false" (click)="close('versions')">
                <ion-icon slot="start" name="refresh-outline" aria-hidden="true" />
                <ion-label>{{ 'membersCenter.tools.versions' | translate }}</ion-label>
              </ion-item>
            }
          </ion-list>
        </section>
      }
      <ion-button expand="block" fill="clear" (click)="close('support')">
        <ion-icon slot="start" name="chatbubbles-outline" aria-hidden="true" />
        {{ 'membersCenter.support' | translate }}
      </ion-button>
    </ion-content>
  `,
})
export class MemberToolsPage extends ModalScreen<ToolChoice> {
  readonly tools = input.required<readonly MemberTool[]>();
  /** Whether there is a report about the versions of the app. */
  readonly hasVersions = input(false);

  protected readonly mainTools = computed(() => this.tools().filter(({ group }) => group === 'main'));
  /** The groups below the main tools. Empty groups aren't shown. */
  protected readonly toolGroups = computed(() => {
    const groupNames = ['season', 'general'] as const;
    const groups = groupNames.map((name) => ({
      name,
      tools: this.tools().filter(({ group }) => group === name),
    }));
    return groups.filter(({ name, tools }) => {
      const hasVersionReport = name === 'general' && this.hasVersions();
      return tools.length > 0 || hasVersionReport;
    });
  });

  constructor() {
    super();
    addIcons(memberToolIcons);
  }

  protected chooseTool({ action }: MemberTool): void {
    void this.close(action as ToolChoice);
  }
}
