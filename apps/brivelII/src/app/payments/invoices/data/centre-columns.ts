/** A column in a table of members. Downloads have the columns in the same order. */
export interface TableColumn {
  /** Whether the user can hide the column. */
  optional: boolean;
  visible: boolean;
  /** The width in pixels. */
  width: number;
}

export type TableColumns = Record<string, TableColumn>;

/** A column in a short form for long lists, such as `['optional', 'hidden', 80]`. Users can't hide fixed columns. */
type ColumnShape = [type: 'optional' | 'fixed', visibility: 'visible' | 'hidden', width: number];

export function createColumns(shapes: Record<string, ColumnShape>): TableColumns {
  const columns = Object.entries(shapes).map(([key, [type, visibility, width]]) => {
    const column = { optional: type === 'optional', visible: visibility === 'visible', width };
    return [key, column] as const;
  });
  return Object.fromEntries(columns);
}

/**
 * Shows the columns that the user has chosen before. `storedColumns` is JSON from the device. Columns that no longer
 * exist or can't be hidden are ignored.
 */
export function withStoredVisibility(columns: TableColumns, storedColumns: string | undefined): TableColumns {
  if (!storedColumns) return columns;
  try {
    const previousColumns = JSON.parse(storedColumns) as TableColumns;
    const updatedColumns = Object.entries(columns).map(([key, column]) => {
      const previousColumn = column.optional ? previousColumns[key] : undefined;
      const visible = previousColumn ? previousColumn.visible : column.visible;
      return [key, { ...column, visible }] as const;
    });
    return Object.fromEntries(updatedColumns);
  } catch {
    return columns;
  }
}

/** Shows only the columns that the user has selected. Columns that can't be hidden always stay. */
export function withSelectedColumns(columns: TableColumns, selectedKeys: readonly string[]): TableColumns {
  const visibleKeys = new Set(selectedKeys);
  // The second column of teams continues the first one.
  if (visibleKeys.has('teamsDouble')) {
    visibleKeys.add('teams');
  }
  const updatedColumns = Object.entries(columns).map(([key, column]) => {
    const visible = column.optional ? visibleKeys.has(key) : column.visible;
    return [key, { ...column, visible }] as const;
  });
  return Object.fromEntries(updatedColumns);
}

/** The columns of the table with all members. */
export const membersCenterColumns = (): TableColumns =>
  createColumns({
    membershipId: ['optional', 'hidden', 98],
    admin: ['optional', 'visible', 80],
    reFormComplete: ['optional', 'hidden', 80],
    profile: ['optional', 'visible', 48],
    action: ['fixed', 'hidden', 28],
    firstName: ['optional', 'visible', 128],
    lastName: ['optional', 'visible', 200],
    teams: ['optional', 'visible', 300],
    teamsDouble: ['optional', 'hidden', 300],
    seasonOptIn: ['optional', 'hidden', 80],
    ehCovid: ['fixed', 'hidden', 48],
    pcMatch: ['fixed', 'hidden', 48],
    ngbReg: ['fixed', 'hidden', 48],
    email: ['fixed', 'visible', 300],
    mobile: ['optional', 'visible', 162],
    dob: ['optional', 'visible', 130],
    gender: ['optional', 'visible', 98],
    occupation: ['optional', 'visible', 200],
    shirtNo: ['optional', 'visible', 76],
    position: ['optional', 'visible', 158],
    joined: ['optional', 'hidden', 116],
    created: ['optional', 'hidden', 116],
    active: ['optional', 'visible', 116],
    apps: ['optional', 'visible', 48],
    appVersion: ['optional', 'hidden', 80],
    address: ['optional', 'visible', 484],
    city: ['optional', 'visible', 200],
    country: ['optional', 'visible', 100],
    postcode: ['optional', 'visible', 100],
    family: ['optional', 'visible', 400],
    notes: ['optional', 'visible', 300],
    brivelmail: ['optional', 'hidden', 76],
  });
