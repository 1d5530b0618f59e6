/// <reference types="node" />
// Call each function with its database or table as `this`: `await tamber.tableAdd.call(table, rows, 'append')`.
// Wrong arguments throw at once; everything else rejects the promise. But optional arguments of another type count as
// left out: make numbers of texts from the environment.

export interface Database {
  readonly __database: unique symbol;
}
export interface Table {
  readonly __table: unique symbol;
}

/** An Arrow IPC file: `tableToIPC(table, 'file')` of the package `apache-arrow`. */
export type ArrowFile = Uint8Array;

/**
 * `l2` and `euclidean` are the same, and give squared distances. `cosine` gives 1 − cosine, `dot` 1 − product, and
 * `hamming` counts different bits of `Uint8`.
 */
export type Metric = 'l2' | 'euclidean' | 'cosine' | 'dot' | 'hamming';

interface QueryOptions {
  /**
   * A condition in SQL. Texts stand in single quotes (`'O''Brien'`), names with capital letters, blanks or a digit at the
   * beginning in backquotes. Never put text from users into it as it is: double each `'`, and make numbers with
   * `Number()` or `BigInt()`.
   */
  _filter?: string;
  /** For searches by vector: `true` searches the rows that fulfil the filter, `false` filters the rows that were found. */
  _prefilter: boolean;
  /**
   * Names of columns. Also `_rowid`, which names a row until it is updated or the table is compacted. After an overwrite
   * it names another row: don't keep it to change rows later.
   */
  _select?: string[];
  /** The most rows to return: 10 for a search by vector, otherwise all. */
  _limit?: number;
  /** Needed with `_queryVector`: how many partitions of a vector index to search. More find more, and take longer. */
  _nprobes?: number;
  /**
   * That of the column's index if left out, or `l2`: name another one always, since an index whose rows all changed is
   * gone. With another metric than the index has, the search is exact.
   */
  _metricType?: Metric;
  /** `true` leaves out rows that came or changed after the index was made. */
  _fastSearch?: boolean;
}
/** A search by a condition, or by nothing. */
export interface FilterQuery extends QueryOptions {
  _queryVector?: undefined;
}
/** A search by a vector. */
export interface VectorQuery extends QueryOptions {
  /**
   * Finds the rows nearest to it, with a column `_distance`. Searches the vector column of this length.
   * `Array.from()` makes it out of a `Float32Array`.
   */
  _queryVector: number[];
  _nprobes: number;
}
export type Query = FilterQuery | VectorQuery;

export interface VectorIndexOptions {
  /** `vector` if left out. */
  column?: string;
  /** The searches that the index serves: `l2` if left out. */
  metric_type?: Metric;
  /** The square root of the number of rows if left out. */
  num_partitions?: number;
  /** Bytes kept of each vector. Must divide the dimension; half of it is a good start. More find more. */
  num_sub_vectors?: number;
  /** Of the training: 50 if left out. */
  max_iters?: number;
  /** Whether an index on the column that is there is replaced: `true` if left out. */
  replace?: boolean;
}

export interface CompactionOptions {
  /** 1,048,576 if left out. */
  targetRowsPerFragment?: number;
  /** For tables of storage version 0.x: 1,024 if left out. */
  maxRowsPerGroup?: number;
  /** Whether deleted rows are removed from the files: `true` if left out. */
  materializeDeletions?: boolean;
  /** … of files that lost more than this share of their rows: 0.1 if left out, 0 to remove all. */
  materializeDeletionsThreshold?: number;
  numThreads?: number;
}

export interface IndexStats {
  numIndexedRows: number;
  /** Rows that came later. They are found too, by comparing each of them. */
  numUnindexedRows: number;
  distanceType?: 'l2' | 'cosine' | 'dot' | 'hamming';
  indexType: 'IVF_FLAT' | 'IVF_PQ' | 'IVF_HNSW_PQ' | 'IVF_HNSW_SQ' | 'BTREE' | 'BITMAP' | 'LABEL_LIST' | 'FTS';
  numIndices?: number;
}

/**
 * Opens a directory or a bucket (`s3://bucket/folder`, `az://…`, `gs://…`). `memory:///` makes a new, empty database
 * at each call. A relative path that begins with `db` needs `./` before it.
 * @param options Settings as pairs, `[['aws_region', 'eu-central-1']]`; `[]` for none.
 * @param seconds How long a table may go without looking for changes by other processes: `0` looks at each call. Left
 *   out, it only looks when it writes.
 */
export function databaseNew(uri: string, options: [key: string, value: string][], seconds?: number): Promise<Database>;
/** The names of all tables, sorted. */
export const databaseTableNames: { call(database: Database): Promise<string[]> };
export const databaseOpenTable: { call(database: Database, name: string): Promise<Table> };
/** Removes a table with all its versions. */
export const databaseDropTable: { call(database: Database, name: string): Promise<null> };
/** Makes a table. `'overwrite'` replaces one that is there, `'create'` rejects then. */
export const tableCreate: {
  call(database: Database, name: string, rows: ArrowFile, mode: 'create' | 'overwrite'): Promise<Table>;
};

/**
 * Finds rows, by a condition, by a vector or by both. Resolves with an Arrow file.
 * @param copy `false` hands over the result's memory, `true` copies it into memory of JavaScript.
 */
export const tableSearch: { call(table: Table, query: Query, copy: boolean): Promise<Buffer> };
export const tableCountRows: { call(table: Table, filter?: string | null): Promise<number> };
/**
 * Adds rows, or replaces all rows and columns with `'overwrite'`. Resolves with another handle of the same table; the
 * old one goes on.
 */
export const tableAdd: { call(table: Table, rows: ArrowFile, mode: 'append' | 'overwrite'): Promise<Table> };
/**
 * Sets columns to the values of SQL expressions: `{ price: '3', name: "'new'" }`. `null` as filter updates every row.
 * `named_struct` must have all members of the column. If a name differs, they go by position.
 */
export const tableUpdate: {
  call(table: Table, filter: string | null, values: Record<string, string>): Promise<Table>;
};
export const tableDelete: { call(table: Table, filter: string): Promise<Table> };
/**
 * Upsert. Rows of the table with the same value in the column `key` as a new row get its values. **A key that comes
 * twice among the new rows makes two rows, and more at each run:** remove repeated keys first.
 * @param update Change rows that are there. Columns that the new rows don't have stay as they are.
 * @param updateIf … only where this condition over `source.column` (new) and `target.column` (old) is true, or `null`.
 *   Where the old value is null, no comparison is true: add `OR target.column IS NULL`.
 * @param insert Add rows whose key is new.
 * @param remove Delete rows of the table whose key is not among the new rows.
 * @param removeIf … only where this condition over the table's columns is true, or `null`.
 */
export const tableMergeInsert: {
  call(
    table: Table, key: string, update: boolean, updateIf: string | null, insert: boolean, remove: boolean,
    removeIf: string | null, rows: ArrowFile,
  ): Promise<Table>;
};

/** An Arrow file without rows. `copy` as for `tableSearch`. */
export const tableSchema: { call(table: Table, copy: boolean): Promise<Buffer> };
/**
 * Adds columns. SQL expressions over the others give the values of the rows that are there, once: later rows bring
 * their own, and updates don't compute them anew. `CAST(NULL AS string)` makes an empty one.
 */
export const tableAddColumns: { call(table: Table, columns: { name: string; valueSql: string }[]): Promise<void> };
/** Renames columns, or lets them be null. A column that may be null stays so. */
export const tableAlterColumns: {
  call(
    table: Table,
    changes: ({ path: string; rename: string; nullable?: true } | { path: string; rename?: string; nullable: true })[],
  ): Promise<void>;
};
export const tableDropColumns: { call(table: Table, names: string[]): Promise<void> };

/** Makes a B-tree, which speeds up filters that compare the column with values or test it for null. */
export const tableCreateScalarIndex: { call(table: Table, column: string, replace: boolean): Promise<void> };
/** Makes an approximate index (IVF_PQ): searches by vector become faster and miss some rows. */
export const tableCreateVectorIndex: { call(table: Table, options: VectorIndexOptions): Promise<Table> };
/** An index is called like its column, with `_idx` behind it. */
export const tableListIndices: { call(table: Table): Promise<{ name: string; uuid: string; columns: string[] }[]> };
/** `null` if there is no index of that name. */
export const tableIndexStats: { call(table: Table, name: string): Promise<IndexStats | null> };
/** @deprecated Always throws: indexes can't be dropped from JavaScript yet. */
export const tableDropIndex: { call(table: Table, name: string): never };

/**
 * Removes old versions, and the files that only they needed.
 * @param minutes The age from which on they go: two weeks if left out. In buckets, the last ten minutes stay.
 * @param unverified `true` also removes files of the last week that belong to no version: only while nobody else writes.
 * @param tagged `true` rejects rather than spare a version that has a tag.
 */
export const tableCleanupOldVersions: {
  call(table: Table, minutes?: number, unverified?: boolean, tagged?: boolean):
    Promise<{ metrics: { bytesRemoved: number; oldVersions: number }; newTable: Table }>;
};
/** Puts the rows of many small adds into few large files. Frees no disk space until old versions are removed. */
export const tableCompactFiles: {
  call(table: Table, options: CompactionOptions): Promise<{
    metrics: { fragmentsRemoved: number; fragmentsAdded: number; filesRemoved: number; filesAdded: number };
    newTable: Table;
  }>;
};
