import type { Injector } from '@angular/core';
import { broadcastPane } from '@app/chats/chats.screens';
import { downloadWizard } from '@app/members-center/members-center.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { ageOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { AutoPayUtilsService } from '../../accounts/data/auto-pay-utils.service';
import { membersCenterColumns } from './centre-columns';
import type { MembershipRow } from './membership-rows';
import { productTitles } from './membership-rows';
import { downloadCell } from './membership-table';
import { type MembershipsTableService, NO_PRODUCT } from './memberships-table.service';
import { PaymentCenterService } from './payment-center.service';

/** A tool beside the table of memberships. */
export interface MembershipTool {
  action: Extract<
    RightBarMessage['action'],
    | 'filterByProduct'
    | 'manageColumns'
    | 'downloadView'
    | 'downloadWizard'
    | 'sendNotifications'
    | 'checkAutoPay'
    | 'usefulSearches'
  >;
  icon: string;
  run: (table: MembershipsTableService, app: Injector) => Promise<unknown>;
}

/** The tools in the order of the menu. Their names are `paymentCentre.tools.<action>`. */
export const membershipTools: MembershipTool[] = [
  {
    action: 'filterByProduct',
    icon: 'funnel-outline',
    run: async (table, app) => {
      const titles = [NO_PRODUCT, ...productTitles(table.rows() ?? [])];
      const alert = await app.get(AlertsService).create({
        header: 'paymentCentre.filterByProduct',
        backdropDismiss: false,
        inputs: titles.map((value) => ({
          type: 'checkbox',
          value,
          checked: table.productFilter().includes(value),
          label: value === NO_PRODUCT ? app.get(LanguageService).text('paymentCentre.noProducts') : value,
        })),
        buttons: [
          { text: 'Cancel', role: 'cancel' },
          { text: 'Ok', role: 'ok' },
        ],
      });
      await alert.present();
      const { role, data } = await alert.onDidDismiss<{ values?: string[] }>();
      if (role !== 'ok') return;

      table.productFilter.set(data?.values ?? []);
      const products = table.productFilterText();
      if (products) {
        const said = app.get(LanguageService).text('paymentCentre.filteredBy', { products });
        void app.get(ToastService).presentToast(said);
      }
    },
  },
  {
    action: 'manageColumns',
    icon: 'options-outline',
    run: async (table, app) => {
      const setColumns: MembershipsTableService['setColumns'] = (columns) => table.setColumns(columns);
      await app.get(PaymentCenterService).manageColumns({ columns: table.columns, setColumns }, 'columns');
    },
  },
  {
    action: 'downloadView',
    icon: 'download-outline',
    run: async (table, app) => {
      const [dates, language] = [app.get(DateTimeService), app.get(LanguageService)];
      const [columns, club, rows] = [table.columns(), table.club(), table.visibleRows()];
      const [known] = rows;
      const cell = (key: string, row: MembershipRow) =>
        downloadCell(key, row, club, dates, (word) => language.text(word));
      const keys = Object.keys(columns).filter(
        (key) => columns[key]?.visible && known && cell(key, known) !== undefined,
      );
      if (!keys.length) return app.get(ToastService).presentToast('paymentCentre.nothingToDownload');

      const header = keys.map((key) => language.text(`manageClub.paymentsCenter.columns.${key}`));
      const cells = rows.map((row) => keys.map((key) => cell(key, row) ?? ''));
      return app.get(DownloadCVSService).makeCVS(header, cells, 'memberships');
    },
  },
  {
    // Downloads a file with more data than the table shows.
    action: 'downloadWizard',
    icon: 'documents-outline',
    run: async (table, app) => {
      const rows = table.visibleRows();
      await app.get(ModalService).open(
        downloadWizard,
        {
          viewMembers: rows.map(({ contact }) => contact),
          viewMembershipInvoices: rows,
          columns: membersCenterColumns(),
          allMembers: table.members() ?? [],
        },
        { ...sidePanel, backdropDismiss: false },
      );
    },
  },
  {
    // Writes to the selected members.
    action: 'sendNotifications',
    icon: 'megaphone-outline',
    run: async (table, app) => {
      if (!table.selectedMemberIds().size)
        return app.get(ToastService).presentToast('paymentCentre.chooseFirst');
      table.isWritingMessage.set(true);
      return table.pane.show(broadcastPane, {
        sendType: 'broadcast',
        showChoice: true,
        isModal: false,
        adminSource: 'paymentsCenter',
        callBack: () => {
          table.isWritingMessage.set(false);
          table.selectMembers([]);
          void table.pane.clear();
        },
      });
    },
  },
  {
    action: 'checkAutoPay',
    icon: 'card-outline',
    run: checkUsersHavePaymentMethod,
  },
  {
    action: 'usefulSearches',
    icon: 'help-circle-outline',
    run: async (table, app) => {
      const text = (key: string) => app.get(LanguageService).text(`paymentCentre.search.${key}`);
      const more = [
        ...(table.usesAutoPay() ? ['autoPay'] : []),
        ...(table.club().registrationSettings?.newMembersInactive ? ['inactive'] : []),
      ];
      const alert = await app.get(AlertsService).create({
        header: 'paymentCentre.search.title',
        message: more.reduce((all, key) => markup`${all}<br/><br/>${text(key)}`, markup`${text('explain')}`),
        buttons: [
          ...(table.showsSearchHelp() ? [] : [{ text: 'paymentCentre.search.showHelp', role: 'show' }]),
          { text: 'Ok', role: 'cancel' },
        ],
      });
      await alert.present();
      if ((await alert.onDidDismiss()).role !== 'show') return;

      table.searchTags.set([]);
      table.typedSearch.set('');
      await app.get(PaymentCenterService).updateSavedSearchHelp(true);
    },
  },
];

/** Checks all members, and not only those in the table. */
async function checkUsersHavePaymentMethod(table: MembershipsTableService, app: Injector): Promise<void> {
  const alert = await app.get(AlertsService).create({
    header: 'paymentCentre.autoPayCheck.title',
    buttons: [
      { text: 'Cancel', role: 'cancel' },
      ...(['methods', 'both', 'bothAdults', 'authorise'] as const).map((role) => ({
        text: `paymentCentre.autoPayCheck.${role}`,
        role,
      })),
    ],
  });
  await alert.present();
  const { role } = await alert.onDidDismiss();
  if (!role || role === 'cancel' || role === 'backdrop') return;

  const isCovered = ({ dob }: Contact) => {
    const age = ageOf(dob);
    return role !== 'bothAdults' || age === 'Unknown' || age > 18;
  };
  await app
    .get(AutoPayUtilsService)
    .manageClubUsersAutoSettings((table.members() ?? []).filter(isCovered), table.club(), {
      checksMethods: role !== 'authorise',
      authorises: role !== 'methods',
    });
}
