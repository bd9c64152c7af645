// What the program offers its page: commands with their arguments and results, and events.
// A command or an event that a page needs is one more line here.

export interface Commands {
    "plugin:app|version"(): string;
    get_system_info(): SystemInfo;
    get_app_uptime(): number; // in milliseconds
    get_app_dir(): string;
}

export interface Events {
    "tolmo://refresh-brask-config": null;
    "tolmo://refresh-tolmo-config": null;
    "tolmo://refresh-profiles": null;
    "tolmo://refresh-proxy-config": null;
    "tolmo://notice-message": [notice: string, text: string];
    "profile-changed": string; // these three and the next name a profile by its uid
    "tolmo://timer-updated": string;
    "profile-update-started": { uid: string };
    "profile-update-completed": { uid: string };
    "tolmo://run-state-changed": object;
    "tolmo://pending-failures-changed": null;
}

export interface SystemInfo {
    system_name: string;
    system_version: string;
}
