import type { Stored } from './schema';

export type StoredRow = Stored<Record<string, unknown>>;

interface Invitees {
  data?: Record<string, unknown>[];
  paymentData?: unknown;
}

/** More invitees than this are asked for again when the event is opened. */
const MOST_INVITEES = 30;

/** Takes out what only a screen needs, and what other rows hold already. */
export function removeUnwantedFields(row: StoredRow): StoredRow {
  for (const field of ['silent', 'changeDirty', 'statusJSON', 'info', 'fetchingMissing']) delete row[field];
  for (const field of ['dependantsList', 'guardiansList', 'asGuardian']) delete row[field];

  const invitees = row['eventUsersData'] as Invitees | undefined;
  delete invitees?.paymentData;
  for (const invitee of records(invitees?.data)) {
    for (const field of ['paidInvoice', 'invoice', 'invoiceEvent']) delete invitee[field];
    const contact = invitee['contact'] as Record<string, unknown> | undefined;
    delete contact?.['dependantsList'];
    delete contact?.['guardiansList'];
  }
  for (const message of records(row['messages'])) delete message['gettingMissing'];
  if (Array.isArray(row['pendingAttachments'])) {
    row['pendingAttachments'] = row['pendingAttachments'].map((pending) =>
      pending && typeof pending === 'object' ? pending.attachmentLocalId : pending,
    );
  }
  return row;
}

/** The stored row with the fields of the one that came. */
export function mergeRow(stored: StoredRow, incoming: StoredRow): StoredRow {
  const { eventUsersData, ...fields } = incoming;
  const merged = { ...stored, ...fields };
  if (stored['eventUsersData'] && eventUsersData) merged['eventUsersData'] = eventUsersData;
  return hasManyInvitees(stored) ? withoutInvitees(merged) : merged;
}

/** A row of a list, as it replaces its stored twin. */
export function replacingRow(row: StoredRow): StoredRow {
  return hasManyInvitees(row) ? withoutInvitees(row) : row;
}

/** Only the plain values of a row. */
export function stripNested(row: StoredRow): StoredRow {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => typeof value !== 'object'));
}

function hasManyInvitees(row: StoredRow): boolean {
  return ((row['eventUsersData'] as Invitees | undefined)?.data?.length ?? 0) > MOST_INVITEES;
}

function withoutInvitees({ eventUsersData, ...others }: StoredRow): StoredRow {
  void eventUsersData;
  return others;
}

function records(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter((entry) => entry && typeof entry === 'object') : [];
}
