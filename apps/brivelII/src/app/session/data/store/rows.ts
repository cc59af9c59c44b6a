import type { StoredRow } from './database';
import { type Collection, type Key, keyOf, type Stored } from './schema';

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
  /** One row per line. JSON has no line breaks of its own. */
  lines: string;
}

/** Rows as a JSON array. `marks` has three numbers for each: its `rowId`, and when it was created and updated. */
export interface PackedStoredRows {
  json: string;
  metadata: Float64Array;
}

/** Longer lists of invitees aren't stored, but loaded again when the event is opened. */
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
  return {
    keys: rows.map((row) => keyOf(collection, row)),
    lines: rows.map((row) => JSON.stringify(removeUnwantedFields(row as Fields))).join('\n'),
  };
}

export function packStoredRows(rows: StoredRow[]): PackedStoredRows {
  const marks = new Float64Array(3 * rows.length);
  rows.forEach(({ rowId, created, updated }, at) => marks.set([rowId, created, updated], 3 * at));
  return { json: `[${rows.map(({ text }) => text).join()}]`, metadata: marks };
}

export function unpackStoredRows({ json, metadata }: PackedStoredRows): Stored<object>[] {
  const rows = JSON.parse(json) as Stored<object>[];
  rows.forEach((row, at) => {
    row.rowId = metadata[3 * at];
    row.meta = { created: metadata[3 * at + 1] as number, updated: metadata[3 * at + 2] as number };
  });
  return rows;
}

/** Removes fields that only the screen needs, or that other rows contain. */
export function removeUnwantedFields(row: Fields): Fields {
  let wanted = omitFields(row, UNSTORED_FIELDS);
  const { eventUsersData, messages, pendingAttachments } = row;
  if (eventUsersData) {
    wanted = { ...wanted, eventUsersData: removeUnwantedInviteeFields(eventUsersData) };
  }
  if (Array.isArray(messages)) {
    wanted = {
      ...wanted,
      messages: messages.map((message: Fields) => omitFields(message, ['gettingMissing'])),
    };
  }
  if (Array.isArray(pendingAttachments)) {
    const ids = pendingAttachments.map((pending) => pending?.attachmentLocalId ?? pending);
    wanted = { ...wanted, pendingAttachments: ids };
  }
  return wanted;
}

function removeUnwantedInviteeFields(invitees: Invitees): Invitees {
  const data = invitees.data?.map((invitee) => {
    const wanted = omitFields(invitee, ['paidInvoice', 'invoice', 'invoiceEvent']);
    return wanted['contact']
      ? { ...wanted, contact: omitFields(wanted['contact'] as Fields, RELATIVES_FIELDS) }
      : wanted;
  });
  return { ...omitFields(invitees as Fields, ['paymentData']), ...(data && { data }) };
}

/** Overwrites the fields of a stored row with those of a new one. */
export function mergeRow(stored: Fields, incoming: Fields): Fields {
  const { eventUsersData, ...fields } = incoming;
  const merged = { ...stored, ...fields };
  if (stored['eventUsersData'] && eventUsersData) {
    merged['eventUsersData'] = eventUsersData;
  }
  return hasManyInvitees(stored) ? omitFields(merged, ['eventUsersData']) : merged;
}

/** Prepares a row that replaces a stored one, by removing a long list of invitees. */
export function withoutLongInviteeList<Row extends object>(row: Row): Row {
  return hasManyInvitees(row as Fields) ? (omitFields(row as Fields, ['eventUsersData']) as Row) : row;
}

/** Returns a copy of the row without nested records and lists. */
export function stripNested<Row extends object>(row: Stored<Row>): Stored<Row> {
  return Object.fromEntries(
    Object.entries(row).filter(([, value]) => typeof value !== 'object'),
  ) as Stored<Row>;
}

function hasManyInvitees({ eventUsersData }: Fields): boolean {
  return ((eventUsersData as Invitees | undefined)?.data?.length ?? 0) > MAX_STORED_INVITEES;
}

function omitFields(row: Fields, names: string[]): Fields {
  if (!names.some((name) => name in row)) return row;
  return Object.fromEntries(Object.entries(row).filter(([name]) => !names.includes(name)));
}
