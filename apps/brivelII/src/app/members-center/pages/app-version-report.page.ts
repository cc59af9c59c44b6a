/*
 * Turns a report of app versions into a list in which older versions can be ticked, and closes
 * with the ids of the members who use them. The report comes in as an input, and `rows` derives
 * one line per version from it. Ticking a line changes `selectedVersions`, from which
 * `selectedMemberIds` is computed again. That list sets the count on the button, disables it while
 * empty, and is the result of the dialog.
 */
import { Component, computed, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type AppVersionsReport, compareVersions } from '../data/club-usage';

/** Versions below this one lack many features that clubs use. */
const OUTDATED_BELOW_VERSION = '2.0.00';

/** Shows which versions of the app the members have. Closes with the ids of those who should be asked to update it. */
@Component({
  selector: 'app-app-version-report',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'membersCenter.versions.title' | translate" />
    <ion-content>
      <p>{{ 'membersCenter.versions.explain' | translate }}</p>
      <p>
        {{ 'membersCenter.versions.older' | translate: { count: appVersionsReport().usersWithVersionsLess } }}
      </p>
      @if (appVersionsReport().usersWithVersionsLess) {
        <p class="soft">{{ 'membersCenter.versions.choose' | translate }}</p>
      }
      <ion-list>
        @for (row of rows(); track row.version) {
          <ion-item>
            @if (row.isOld) {
              <ion-checkbox
                slot="end"
                [checked]="selectedVersions().has(row.version)"
                [attr.aria-label]="row.version"
                (ionChange)="selectVersion(row.version, $event.detail.checked)"
              />
            }
            <ion-label>
              <b>{{ row.version }}</b>&ngsp;
              @if (row.isCurrent) {
                <span class="chip">{{ 'membersCenter.versions.current' | translate }}</span>
              }
              <p>{{ 'membersCenter.versions.using' | translate: { count: row.ids.length } }}</p>
              @if (row.isOutdated) {
                <p>{{ 'membersCenter.versions.outdated' | translate }}</p>
              }
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!selectedMemberIds().length"
          (click)="close(selectedMemberIds())"
        >
          {{ 'membersCenter.versions.send' | translate }}
          @if (selectedMemberIds().length) {
            {{ 'membersCenter.versions.to' | translate: { count: selectedMemberIds().length } }}
          }
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AppVersionReportComponent extends ModalScreen<number[]> {
  /**
   * A required input throws if it is read before it is set, so it is read only in the template and
   * inside `computed`, which runs on demand.
   */
  readonly appVersionsReport = input.required<AppVersionsReport>();

  /**
   * `isOld` depends on the report's current version and decides whether a row gets a checkbox.
   * `isOutdated` depends on the fixed limit and only adds a warning, so the two can differ.
   */
  protected readonly rows = computed(() => {
    const { data, currentVersion } = this.appVersionsReport();
    return [...data].map(([version, ids]) => ({
      version,
      ids,
      isCurrent: compareVersions(version, currentVersion) === 0,
      isOld: compareVersions(version, currentVersion) < 0,
      isOutdated: compareVersions(version, OUTDATED_BELOW_VERSION) < 0,
    }));
  });
  /**
   * Holds versions, not member ids, so one tick covers everybody on that version. It starts empty,
   * which leaves the button disabled.
   */
  protected readonly selectedVersions = signal<ReadonlySet<string>>(new Set());
  /**
   * Goes through the rows, so the ids follow their order and not the order of ticking. If one
   * version has the ids 4 and 7, another has 9, and only the first is ticked, the result is [4,
   * 7].
   */
  protected readonly selectedMemberIds = computed(() =>
    this.rows().flatMap(({ version, ids }) => (this.selectedVersions().has(version) ? ids : [])),
  );

  protected selectVersion(version: string, isSelected: boolean): void {
    // A signal ignores a value that is identical to its current one. Changing the existing set
    // would therefore update neither the checkboxes nor the button, so a copy is changed and then
    // set.
    const selectedVersions = new Set(this.selectedVersions());
    if (isSelected) {
      selectedVersions.add(version);
    } else {
      selectedVersions.delete(version);
    }
    this.selectedVersions.set(selectedVersions);
  }
}
