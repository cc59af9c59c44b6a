/*
 * Lists maintenance tools in groups and runs one at a time. Most actions come from other areas of
 * the app through `AREA_SLOTS`, and a tool whose action isn't offered is dropped when the page is
 * created. The template then hides tools for administrators from everybody else. A click passes
 * the tool to `toolRun`, which asks for confirmation if needed, runs the action and reports the
 * result in a toast.
 */
import { Component, computed, inject, Injector } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { EmbedTestComponent } from '../components/embed-test.component';

interface Tool {
  /**
   * Also the title of the confirmation and of the toast, and the key by which the template tracks
   * the tool, so it must be unique within its group.
   */
  label: string;
  button: string;
  /** Whether the tool changes the club's website. Only administrators can use it. */
  isForAdmins?: boolean;
  /** Whether the person has to confirm the action, because it can't be undone. */
  needsConfirmation?: boolean;
  /**
   * The result decides the message: false shows nothing, a string is shown as it is, and anything
   * else, including undefined, shows "Done". Without a `run`, the tool isn't listed.
   */
  run?: () => Promise<unknown>;
}

type DeveloperTool =
  'cleanJson' | 'lotteryData' | 'resetFeatureReel' | 'resetSiteMenu' | 'resetSiteSettings' | 'rewardsUserId';

/** Tools for developers who investigate a problem in a club. They only call functions of other areas. */
@Component({
  selector: 'app-dev',
  imports: [ionic, EmbedTestComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [title]="'dev.title' | translate"
        [backButton]="true"
        defaultHref="/app/dashboard"
      />
    </ion-header>
    <ion-content>
      @for (group of groups; track group.heading) {
        @if (group.tools.length) {
          <section>
            <div class="head">
              <h2>{{ group.heading | translate }}</h2>
            </div>
            <ion-list>
              @for (tool of group.tools; track tool.label) {
                @if (!tool.isForAdmins || isAdmin()) {
                  <ion-item>
                    <ion-label>{{ tool.label | translate }}</ion-label>
                    <ion-button
                      slot="end"
                      size="small"
                      fill="outline"
                      [disabled]="toolRun.running()"
                      (click)="toolRun.run(tool)"
                      >{{ tool.button | translate }}</ion-button
                    >
                  </ion-item>
                }
              }
            </ion-list>
          </section>
        }
      }
      @if (embedTest) {
        <app-embed-test />
      }
    </ion-content>
  `,
})
export class DevPage {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);
  private readonly toasts = inject(ToastService);

  /**
   * A computed value, so that the list follows when the rights change while the page is open.
   * `groups`, in contrast, is built only once.
   */
  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
  protected readonly embedTest = !!Environment.embedTest.script;
  /**
   * Must stay below `slots` and `addressBook`. Fields are initialised from top to bottom, and
   * `slotAction` reads `slots` while this list is being built.
   */
  protected readonly groups = [
    {
      heading: 'dev.factoryReset',
      tools: this.availableTools([
        {
          label: 'dev.resetMenu',
          button: 'dev.reset',
          isForAdmins: true,
          run: this.slotAction('resetSiteMenu'),
        },
        {
          label: 'dev.resetReel',
          button: 'dev.reset',
          isForAdmins: true,
          needsConfirmation: true,
          run: this.slotAction('resetFeatureReel'),
        },
        {
          label: 'dev.resetSettings',
          button: 'dev.reset',
          isForAdmins: true,
          run: this.slotAction('resetSiteSettings'),
        },
        {
          label: 'dev.clearBlocked',
          button: 'dev.clear',
          needsConfirmation: true,
          // Needs no slot, so this tool is listed even if no other area offers an action.
          run: () => this.addressBook.clearBlockedUsers(),
        },
      ]),
    },
    {
      heading: 'dev.more',
      tools: this.availableTools([
        { label: 'dev.kindredId', button: 'dev.getIt', run: this.slotAction('rewardsUserId') },
        {
          label: 'clubTools.developer.lottery',
          button: 'dev.open',
          isForAdmins: true,
          run: this.slotAction('lotteryData'),
        },
        { label: 'clubTools.developer.cleanJson', button: 'dev.open', run: this.slotAction('cleanJson') },
      ]),
    },
  ];

  protected readonly toolRun = new Task(async ({ label, button, needsConfirmation, run }: Tool) => {
    // The dialog opens only for tools that need it, because `||` skips the right side otherwise.
    // Its button has the same text as the one in the list.
    const isConfirmed = !needsConfirmation || (await this.alerts.confirm(label, 'dev.noWayBack', button));
    if (!isConfirmed) return;

    const result = await run?.();
    // Compares with false strictly, because many actions return nothing and should still be
    // reported as done.
    if (result === false) return;

    const message = typeof result === 'string' ? result : 'Done';
    await this.toasts.presentToast(message, label);
  });

  /**
   * Can return an empty list. The template then leaves out the heading of the group, too.
   */
  private availableTools(tools: Tool[]): Tool[] {
    return tools.filter(({ run }) => run);
  }

  /** Returns an action that another area offers. Undefined if this area isn't part of the app. */
  private slotAction(name: DeveloperTool): Tool['run'] {
    const action = actionOf(this.slots, name);
    if (!action) return undefined;
    // Looks up the action now but runs it only on a click. The action gets this page's injector,
    // through which it can reach the services it needs.
    return () => action(this.injector);
  }
}
