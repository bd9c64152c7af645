// Commands that program.ts doesn't have yet.
type Installed = { status: "installed" } | { status: "sidecar"; reason: string };

declare module "./program.ts" {
    interface AvailableUpdate {
        notes: string | null;
    }
    interface Commands {
        install_service(): Installed;
        reinstall_service(): Installed;
        repair_service(): Installed;
        uninstall_service(): null;
        continue_with_sidecar(): null;
        sync_runtime_providers(): null;
    }
}
export {};
