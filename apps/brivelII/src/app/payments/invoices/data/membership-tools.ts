/*
 * Connects the menu beside the table of memberships with the functions that do the work. Each
 * entry of `membershipTools` pairs an action with a function that gets the table's service and an
 * injector. The functions read the table's signals, ask the user or open another screen where
 * needed, and write the results back through the table's signals and methods. They keep no state
 * of their own, so filters, columns, search terms and the selection live in the table's service.
 */
import type { Injector } from '@angular/core';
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
import { type PageWithColumns, PaymentCenterService } from './payment-center.service';

/** A tool beside the table of memberships. */
export interface MembershipTool {
  /**
   * `Extract` keeps only names that the messages of the right bar also know. If a name is removed
   * there, it disappears from this type, and its entry in `membershipTools` no longer compiles.
   */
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
  /**
   * The injector is passed in because these are plain functions, which also look up services after
   * an `await`, where `inject()` no longer works.
   */
  run: (table: MembershipsTableService, injector: Injector) => Promise<unknown>;
}

/** The tools in the order of the menu. Their names are `paymentCentre.tools.<action>`. */
export const membershipTools: MembershipTool[] = [
  { action: 'filterByProduct', icon: 'funnel-outline', run: chooseProducts },
  { action: 'manageColumns', icon: 'options-outline', run: chooseColumns },
  { action: 'downloadView', icon: 'download-outline', run: downloadVisibleRows },
  { action: 'downloadWizard', icon: 'documents-outline', run: openDownloadWizard },
  { action: 'sendNotifications', icon: 'megaphone-outline', run: writeToSelectedMembers },
  { action: 'checkAutoPay', icon: 'card-outline', run: checkUsersHavePaymentMethod },
  { action: 'usefulSearches', icon: 'help-circle-outline', run: explainSearch },
];

/** Lets the user choose the products that the table shows. */
async function chooseProducts(table: MembershipsTableService, injector: Injector): Promise<void> {
  const language = injector.get(LanguageService);
  // The titles come from all rows and not from the filtered ones, so products that the current
  // filter hides can still be chosen. `NO_PRODUCT` stays the stored value, and only its label is
  // translated.
  const titles = [NO_PRODUCT, ...productTitles(table.rows() ?? [])];
  const alert = await injector.get(AlertsService).create({
    header: 'paymentCentre.filterByProduct',
    backdropDismiss: false,
    inputs: titles.map((title) => ({
      type: 'checkbox',
      value: title,
      checked: table.productFilter().includes(title),
      label: title === NO_PRODUCT ? language.text('paymentCentre.noProducts') : title,
    })),
    buttons: [
      { text: 'Cancel', role: 'cancel' },
      { text: 'Ok', role: 'ok' },
    ],
  });
  await alert.present();
  const { role, data } = await alert.onDidDismiss<{ values?: string[] }>();
  // Any other way of closing the alert leaves the filter as it was. Confirming without a tick sets
  // an empty list, which shows all products again.
  if (role !== 'ok') return;

  table.productFilter.set(data?.values ?? []);
  // This is read after the filter was set, so it names the new choice. It is empty if nothing is
  // filtered, and then no message appears.
  const products = table.productFilterText();
  if (products) {
    const message = language.text('paymentCentre.filteredBy', { products });
    void injector.get(ToastService).presentToast(message);
  }
}

async function chooseColumns(table: MembershipsTableService, injector: Injector): Promise<void> {
  // The signal itself is handed over, so the dialog can read the current columns. Changes go
  // through the table's `setColumns`, which also stores them as the user's choice.
  const tableWithColumns: PageWithColumns = {
    columns: table.columns,
    setColumns: (columns) => table.setColumns(columns),
  };
  await injector.get(PaymentCenterService).manageColumns(tableWithColumns, 'columns');
}

/** Downloads the rows and columns that the table shows at the moment. */
async function downloadVisibleRows(table: MembershipsTableService, injector: Injector): Promise<void> {
  const dates = injector.get(DateTimeService);
  const language = injector.get(LanguageService);
  const columns = table.columns();
  const club = table.club();
  const rows = table.visibleRows();
  // The same function decides which columns are kept and fills them, so the two can't disagree.
  const cellOf = (columnKey: string, row: MembershipRow) =>
    downloadCell(columnKey, row, club, dates, (textKey) => language.text(textKey));

  // Columns with pictures or checkboxes have no content in a download.
  const [firstRow] = rows;
  // The first row stands for all rows. A column such as `profile` has no cell function and gives
  // undefined, so it is dropped, while empty notes give an empty text and stay. Without rows no
  // column is left, which leads to the message below.
  const columnKeys = Object.keys(columns).filter((columnKey) => {
    const hasContent = !!firstRow && cellOf(columnKey, firstRow) !== undefined;
    return columns[columnKey]?.visible && hasContent;
  });
  if (!columnKeys.length) {
    await injector.get(ToastService).presentToast('paymentCentre.nothingToDownload');
    return;
  }

  // The header and the cells both follow `columnKeys`, which keeps each value under its own title.
  const header = columnKeys.map((key) => language.text(`manageClub.paymentsCenter.columns.${key}`));
  const cells = rows.map((row) => columnKeys.map((key) => cellOf(key, row) ?? ''));
  await injector.get(DownloadCVSService).makeCVS(header, cells, 'memberships');
}

/** Downloads a file with more data than the table shows. */
async function openDownloadWizard(table: MembershipsTableService, injector: Injector): Promise<void> {
  // The wizard gets the rows that match the filters and the search, and separately the full list
  // of members.
  const rows = table.visibleRows();
  const inputs = {
    viewMembers: rows.map(({ contact }) => contact),
    viewMembershipInvoices: rows,
    columns: membersCenterColumns(),
    allMembers: table.members() ?? [],
  };
  // The screen is only loaded when somebody opens the wizard. The inputs were collected before, so
  // they show the table as it was at the click.
  const { downloadWizard } = await import('@app/members-center/members-center.screens');
  await injector.get(ModalService).open(downloadWizard, inputs, { ...sidePanel, backdropDismiss: false });
}

async function writeToSelectedMembers(table: MembershipsTableService, injector: Injector): Promise<void> {
  if (!table.selectedMemberIds().size) {
    await injector.get(ToastService).presentToast('paymentCentre.chooseFirst');
    return;
  }

  // The flag is set before the pane opens and stays set until `endMessage` runs as the callback of
  // the message page.
  table.isWritingMessage.set(true);
  const endMessage = () => {
    table.isWritingMessage.set(false);
    // `selectMembers` also passes the now empty selection on to the products service, which
    // setting the signal directly wouldn't do.
    table.selectMembers([]);
    void table.pane.returnToFirstPage();
  };
  const { broadcastPane } = await import('@app/chats/chats.screens');
  await table.pane.openPage(broadcastPane, {
    sendType: 'broadcast',
    showChoice: true,
    isModal: false,
    adminSource: 'paymentsCenter',
    callBack: endMessage,
  });
}

/** Shows useful search terms, and offers to show the help for the search again if it is hidden. */
async function explainSearch(table: MembershipsTableService, injector: Injector): Promise<void> {
  const language = injector.get(LanguageService);
  const searchText = (key: string) => language.text(`paymentCentre.search.${key}`);
  // The message grows step by step: each hint is added behind the earlier text, and only for clubs
  // to which it applies.
  let message = markup`${searchText('explain')}`;
  if (table.usesAutoPay()) {
    message = markup`${message}<br/><br/>${searchText('autoPay')}`;
  }
  if (table.club().registrationSettings?.newMembersInactive) {
    message = markup`${message}<br/><br/>${searchText('inactive')}`;
  }
  // Closing with this button gives the role "cancel", so only the other button gets past the check
  // for "show" below.
  const okButton = { text: 'Ok', role: 'cancel' };
  const showHelpButton = { text: 'paymentCentre.search.showHelp', role: 'show' };
  const alert = await injector.get(AlertsService).create({
    header: 'paymentCentre.search.title',
    message,
    buttons: table.showsSearchHelp() ? [okButton] : [showHelpButton, okButton],
  });
  await alert.present();
  const { role } = await alert.onDidDismiss();
  if (role !== 'show') return;

  // Suggestions must match the typed text and leave out tags in use. Both are emptied first, so
  // that the help isn't narrowed by an old search.
  table.searchTags.set([]);
  table.typedSearch.set('');
  await injector.get(PaymentCenterService).updateSavedSearchHelp(true);
}

/** Checks all members, and not only those in the table. */
async function checkUsersHavePaymentMethod(
  table: MembershipsTableService,
  injector: Injector,
): Promise<void> {
  // Each name serves as the role of its button and as the end of its text key.
  const checks = ['methods', 'both', 'bothAdults', 'authorise'] as const;
  const alert = await injector.get(AlertsService).create({
    header: 'paymentCentre.autoPayCheck.title',
    buttons: [
      { text: 'Cancel', role: 'cancel' },
      ...checks.map((check) => ({ text: `paymentCentre.autoPayCheck.${check}`, role: check })),
    ],
  });
  await alert.present();
  const { role: selectedCheck } = await alert.onDidDismiss();
  // This must come before the options are worked out. They only test for single names, so "cancel"
  // would otherwise turn on both steps.
  const isCancelled = !selectedCheck || selectedCheck === 'cancel' || selectedCheck === 'backdrop';
  if (isCancelled) return;

  const isIncluded = ({ dob }: Contact) => {
    const age = ageOf(dob);
    // Members of unknown age count as adults, but those whose age is exactly 18 don't. This
    // matters only for "bothAdults", as the other choices include everybody.
    const isAdult = age === 'Unknown' || age > 18;
    return selectedCheck !== 'bothAdults' || isAdult;
  };
  const members = (table.members() ?? []).filter(isIncluded);
  // "methods" only checks, "authorise" only authorises, and "both" and "bothAdults" do the two
  // together. While the members are still loading, the list is empty.
  await injector.get(AutoPayUtilsService).manageClubUsersAutoSettings(members, table.club(), {
    checksMethods: selectedCheck !== 'authorise',
    authorises: selectedCheck !== 'methods',
  });
}
