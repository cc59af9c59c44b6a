import type { StoredRow } from './database';
import { type Collection, type Key, rowKeyOf, type Stored } from './schema';

type Fields = Record<string, unknown>;
interface Invitees {
  data?: Fields[];
  paymentData?: unknown;
}

/**
 * Rows as JSON text. Text reaches the worker and the database several times faster than objects, and a row is only
 * parsed when somebody needs it.
 */
export interface PackedRows {
  keys: Key[];
  /** The rows as JSON, one in each line. JSON text contains no line breaks, so these only separate the rows. */
  lines: string;
}

/**
 * Stored rows as a JSON array. For each row, `metadata` has three numbers: its `rowId`, and the times at which it was
 * created and updated.
 */
export interface PackedStoredRows {
  json: string;
  metadata: Float64Array;
}
const NUMBERS_PER_ROW = 3;

/** Longer lists of an event's invitees aren't stored. The app loads them again when the event is opened. */
const MAX_STORED_INVITEES = 30;
const RELATIVES_FIELDS = ['dependantsList', 'guardiansList'];
const UNSTORED_FIELDS = [
  'silent',
  'changeDirty',
  'statusJSON',
  'info',
  'fetchingMissing',
  'asGuardian',
  ...RELATIVES_FIELDS,
];

export function packRows(collection: Collection, rows: object[]): PackedRows {
  const texts = rows.map((row) => JSON.stringify(removeUnwantedFields(row as Fields)));
  return { keys: rows.map((row) => rowKeyOf(collection, row)), lines: texts.join('\n') };
}

export function packStoredRows(rows: StoredRow[]): PackedStoredRows {
  const metadata = new Float64Array(NUMBERS_PER_ROW * rows.length);
  rows.forEach(({ rowId, created, updated }, index) => {
    metadata.set([rowId, created, updated], NUMBERS_PER_ROW * index);
  });
  const texts = rows.map(({ text }) => text);
  return { json: `[${texts.join()}]`, metadata };
}

export function unpackStoredRows({ json, metadata }: PackedStoredRows): Stored<object>[] {
  const rows = JSON.parse(json) as Stored<object>[];
  rows.forEach((row, index) => {
    const offset = NUMBERS_PER_ROW * index;
    row.rowId = metadata[offset];
    row.meta = { created: metadata[offset + 1] as number, updated: metadata[offset + 2] as number };
  });
  return rows;
}

/** Returns a copy of the row without the fields that only the screen needs, or that other rows contain. */
export function removeUnwantedFields(row: Fields): Fields {
  let storedRow = omitFields(row, UNSTORED_FIELDS);
  const { eventUsersData, messages, pendingAttachments } = row;
  if (eventUsersData) {
    storedRow = { ...storedRow, eventUsersData: removeUnwantedInviteeFields(eventUsersData) };
  }
  if (Array.isArray(messages)) {
    const storedMessages = messages.map((message: Fields) => omitFields(message, ['gettingMissing']));
    storedRow = { ...storedRow, messages: storedMessages };
  }
  if (Array.isArray(pendingAttachments)) {
    const attachmentIds = pendingAttachments.map((attachment) => attachment?.attachmentLocalId ?? attachment);
    storedRow = { ...storedRow, pendingAttachments: attachmentIds };
  }
  return storedRow;
}

function removeUnwantedInviteeFields(invitees: Invitees): Invitees {
  const storedInvitees: Invitees = { ...omitFields(invitees as Fields, ['paymentData']) };
  if (invitees.data) {
    storedInvitees.data = invitees.data.map(removeUnwantedFieldsOfInvitee);
  }
  return storedInvitees;
}

function removeUnwantedFieldsOfInvitee(invitee: Fields): Fields {
  const storedInvitee = omitFields(invitee, ['paidInvoice', 'invoice', 'invoiceEvent']);
  const { contact } = invitee;
  return contact
    ? { ...storedInvitee, contact: omitFields(contact as Fields, RELATIVES_FIELDS) }
    : storedInvitee;
}

/** Returns the stored row with the fields of the new one. */
export function mergeRow(storedRow: Fields, newRow: Fields): Fields {
  const { eventUsersData: newInvitees, ...newFields } = newRow;
  const mergedRow = { ...storedRow, ...newFields };
  if (hasManyInvitees(storedRow)) return omitFields(mergedRow, ['eventUsersData']);

  const areInviteesStored = !!storedRow['eventUsersData'];
  if (areInviteesStored && newInvitees) {
    mergedRow['eventUsersData'] = newInvitees;
  }
  return mergedRow;
}

/** Returns an event without its invitees if these are too many to be stored. */
export function removeLongInviteeList<Row extends object>(row: Row): Row {
  return hasManyInvitees(row as Fields) ? (omitFields(row as Fields, ['eventUsersData']) as Row) : row;
}

/** Returns a copy of the row without nested records and lists. */
export function stripNested<Row extends object>(row: Stored<Row>): Stored<Row> {
  const simpleFields = Object.entries(row).filter(([, value]) => typeof value !== 'object');
  return Object.fromEntries(simpleFields) as Stored<Row>;
}

function hasManyInvitees(row: Fields): boolean {
  const invitees = row['eventUsersData'] as Invitees | undefined;
  const count = invitees?.data?.length ?? 0;
  return count > MAX_STORED_INVITEES;
}

/** Returns a copy of the row without these fields, or the row itself if it has none of them. */
function omitFields(row: Fields, names: string[]): Fields {
  const hasUnwantedField = names.some((name) => name in row);
  if (!hasUnwantedField) return row;

  return Object.fromEntries(Object.entries(row).filter(([name]) => !names.includes(name)));
}
