// Keeps the cloud workspace of a project in step with a local folder.
import * as z from "zod";
import { dateTimeSchema, hex64, nonNegative, text, trimmed, uuidSchema } from "./fields.ts";

/** Only its length is checked here; the service judges whether it is absolute. */
export const absolutePath = text(1, 4096);

const relativePath = text(1, 4096);
const content = text(0, 8 * 1024 * 1024);

export const velmoraWorkspaceSyncStateSchema = z.enum([
  "idle",
  "syncing",
  "offline",
  "conflict",
  "permission-revoked",
  "error",
]);

export const velmoraWorkspaceBindingSchema = z.strictObject({
  id: uuidSchema,
  principal_id: uuidSchema,
  company_id: uuidSchema,
  project_id: uuidSchema,
  workspace_id: uuidSchema,
  root_node_id: uuidSchema,
  local_path: absolutePath,
  local_path_kind: z.enum(["managed", "selected"]),
  created_at: dateTimeSchema,
});

export const velmoraWorkspaceSyncStatusSchema = z.strictObject({
  binding_id: uuidSchema,
  state: velmoraWorkspaceSyncStateSchema,
  pending_operations: nonNegative,
  conflict_count: nonNegative,
  last_synced_at: dateTimeSchema.nullable(),
  next_retry_at: dateTimeSchema.nullable(),
  message: text(1, 500).nullable(),
});

export const velmoraWorkspaceSyncConflictSchema = z.strictObject({
  path: relativePath,
  conflict_path: relativePath,
  detected_at: dateTimeSchema,
});

export const velmoraWorkspaceSyncOperationSchema = z.strictObject({
  kind: z.enum(["download", "upload", "delete-local", "delete-remote", "move-local", "move-remote", "conflict-copy"]),
  path: relativePath,
  destination_path: relativePath.nullable(),
});

/** Without a path, the service chooses the folder. */
export const velmoraWorkspaceBindInputSchema = z.strictObject({
  project_id: uuidSchema,
  workspace_id: uuidSchema,
  local_path: absolutePath.nullable(),
});

export const velmoraWorkspaceBindingLocatorSchema = z.strictObject({ binding_id: uuidSchema });

export const velmoraWorkspaceTextFileInputSchema = z.strictObject({
  binding_id: uuidSchema,
  relative_path: relativePath,
});

export const velmoraWorkspaceSaveTextFileInputSchema = velmoraWorkspaceTextFileInputSchema.extend({
  content,
  expected_checksum_sha256: hex64.nullable(),
});

export const velmoraWorkspaceTextFileSchema = z.strictObject({
  relative_path: relativePath,
  content,
  checksum_sha256: hex64,
});

/** An empty path is the bound folder itself. */
export const velmoraWorkspaceOpenLocalPathInputSchema = z.strictObject({
  binding_id: uuidSchema,
  relative_path: text(0, 4096),
  kind: z.enum(["FILE", "DIRECTORY"]),
});

export const velmoraRegisterLocalDirectoryInputSchema = z.strictObject({
  name: trimmed(1, 120),
  local_path: absolutePath,
});

export const velmoraExternalAgentWorkspaceSchema = z.strictObject({
  id: uuidSchema,
  name: text(1, 120),
  slug: text(1, 200),
  createdAt: nonNegative,
  updatedAt: nonNegative,
  externalPath: absolutePath,
  sourceKind: z.enum(["managed", "project", "local-directory"]),
  projectId: uuidSchema.optional(),
  cloudWorkspaceId: uuidSchema.optional(),
});
