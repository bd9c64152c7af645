// The program's commands and events, with their types. Printed from the C++ records and command rows: don't
// edit it, but renew it with
//     cmake --build build/release --target renew-types

// The id of a channel, through which the command sends such messages: see channel() in bridge.ts.
export type Channel<T> = string & { readonly hear?: (message: T) => void };

export interface Commands {
    "plugin:app|version"(): string;
    "plugin:clipboard-manager|read_text"(): string;
    "plugin:clipboard-manager|write_text"(args: { text: string }): null;
    "plugin:dialog|open"(args: { title?: string | null; defaultPath?: string | null; filters?: DialogFilter[] | null }): string | null;
    "plugin:dialog|save"(args: { title?: string | null; defaultPath?: string | null; filters?: DialogFilter[] | null }): string | null;
    "plugin:global-shortcut|register_all"(): null;
    "plugin:global-shortcut|unregister_all"(): null;
    "plugin:mihomo|clear_all_ws_connections"(): null;
    "plugin:mihomo|close_all_connections"(): null;
    "plugin:mihomo|close_connection"(args: { connectionId: string }): null;
    "plugin:mihomo|delay_group"(args: { groupName: string; testUrl: string; timeout: number; keepFixed: boolean }): { [key: string]: number };
    "plugin:mihomo|delay_proxy_by_name"(args: { proxyName: string; testUrl: string; timeout: number }): CoreProxyDelay;
    "plugin:mihomo|flush_dns"(): null;
    "plugin:mihomo|flush_fakeip"(): null;
    "plugin:mihomo|get_base_config"(): CoreBaseConfig;
    "plugin:mihomo|get_connections"(): CoreConnections;
    "plugin:mihomo|get_group_by_name"(args: { groupName: string }): CoreProxy;
    "plugin:mihomo|get_groups"(): CoreGroups;
    "plugin:mihomo|get_proxies"(): CoreProxies;
    "plugin:mihomo|get_proxy_by_name"(args: { proxyName: string }): CoreProxy;
    "plugin:mihomo|get_proxy_provider_by_name"(args: { providerName: string }): CoreProxyProvider;
    "plugin:mihomo|get_proxy_providers"(): CoreProxyProviders;
    "plugin:mihomo|get_rule_providers"(): CoreRuleProviders;
    "plugin:mihomo|get_rules"(): CoreRules;
    "plugin:mihomo|get_version"(): CoreMihomoVersion;
    "plugin:mihomo|healthcheck_node_in_provider"(args: { providerName: string; proxyName: string; testUrl: string; timeout: number }): CoreProxyDelay;
    "plugin:mihomo|healthcheck_proxy_provider"(args: { providerName: string }): null;
    "plugin:mihomo|patch_base_config"(args: { data: YamlValue }): null;
    "plugin:mihomo|reload_config"(args: { force: boolean; configPath: string }): null;
    "plugin:mihomo|restart"(): null;
    "plugin:mihomo|select_node_for_group"(args: { groupName: string; node: string }): null;
    "plugin:mihomo|unfixed_proxy"(args: { groupName: string }): null;
    "plugin:mihomo|update_controller"(args: { host?: string | null; port?: number | null }): null;
    "plugin:mihomo|update_geo"(): null;
    "plugin:mihomo|update_proxy_provider"(args: { providerName: string }): null;
    "plugin:mihomo|update_rule_provider"(args: { providerName: string }): null;
    "plugin:mihomo|update_secret"(args: { secret?: string | null }): null;
    "plugin:mihomo|upgrade_core"(args: { channel: CoreUpdaterChannel; force: boolean }): null;
    "plugin:mihomo|upgrade_geo"(): null;
    "plugin:mihomo|upgrade_ui"(): null;
    "plugin:mihomo|ws_connections"(args: { onMessage: Channel<CoreConnections | string> }): string;
    "plugin:mihomo|ws_connections_count"(args: { onMessage: Channel<CoreConnectionsCount | string> }): string;
    "plugin:mihomo|ws_disconnect"(args: { id: string; forceTimeout?: number | null }): null;
    "plugin:mihomo|ws_logs"(args: { level: CoreLogLevel; onMessage: Channel<CoreLogLine | string> }): string;
    "plugin:mihomo|ws_memory"(args: { onMessage: Channel<CoreMemory | string> }): string;
    "plugin:mihomo|ws_traffic"(args: { onMessage: Channel<CoreTraffic | string> }): string;
    "plugin:opener|open_url"(args: { url: string }): null;
    "plugin:updater|check"(): AvailableUpdate | null;
    "plugin:window|set_theme"(args: { value?: ChosenTheme | null }): null;
    announce(args: { text: string }): null;
    answer_link_question(args: { id: number; import: boolean }): null;
    apply_dns_config(args: { apply: boolean }): null;
    cancel_core_upgrade(): null;
    cancel_update_download(): null;
    change_brask_core(args: { braskCore: string }): CommandFailure | null;
    check_media_unlock(args: { onComplete: Channel<UnlockItem> }): UnlockItem[];
    check_media_unlock_item(args: { name: string }): UnlockItem;
    check_profile_text(args: { fileData: string }): ValidationOutcome;
    continue_with_sidecar(): null;
    copy_brask_env(): null;
    copy_icon_file(args: { path: string; iconInfo: IconInfo }): string;
    create_local_backup(): null;
    create_profile(args: { item: ProfileCreate; fileData?: string | null }): null;
    create_webdav_backup(): null;
    delete_local_backup(args: { filename: string }): null;
    delete_profile(args: { index: string }): null;
    delete_webdav_backup(args: { filename: string }): null;
    download_icon_cache(args: { url: string; name: string }): string;
    draw_picture(args: { source: string; least: number; most: number }): Uint8Array;
    enhance_profiles(): ValidationOutcome;
    entry_lightweight_mode(): null;
    exit_app(): null;
    export_diagnostic_info(): null;
    export_local_backup(args: { filename: string; destination: string }): null;
    get_app_dir(): string;
    /** 获取应用的运行时间（毫秒） */
    get_app_uptime(): number;
    get_auto_proxy(): AutoProxy;
    get_brask_info(): BraskInfo;
    get_brask_logs(): string[];
    /** Reads the saved mode without depending on strict mihomo `/configs` deserialization. */
    get_brask_mode(): string | null;
    get_core_startup_error(): CoreFailure | null;
    get_core_upgrade_progress(): CoreUpgradeProgress | null;
    get_desktop_facilities(): DesktopFacilities;
    get_dns_config_content(): string | null;
    get_embedded_server_port(): number;
    get_failed_updates(): string[];
    get_group_choices(): GroupChoices;
    get_latest_delays(args: { nodes: TestedNode[] }): (DelayHistory | null)[];
    get_link_question(): LinkQuestion | null;
    get_lists_revision(): ListsRevision;
    get_network_interfaces(): string[];
    get_network_interfaces_info(): NetworkInterfaceView[];
    get_next_update_time(args: { uid: string }): number | null;
    get_pending_failures(): PendingFailure[];
    get_profile_entries(args: { index: string; list: string }): string[];
    get_profiles(): IProfiles;
    get_proxy_chain(): string[];
    get_proxy_view(): ProxyViewV1;
    get_runtime_config(): YamlMapping | null;
    get_runtime_logs(): RuntimeLogs;
    get_runtime_proxy_chain_config(args: { proxyChainExitNode: string }): string;
    /** Returns one coherent core/service snapshot instead of independently refreshed state. */
    get_runtime_state(): RunStateView;
    get_runtime_yaml(): string;
    get_sidecar_failure(): SidecarFailureSnapshot;
    get_sys_proxy(): SystemProxy;
    get_system_hostname(): string;
    get_system_info(): SystemInfo;
    /** 获取Tolmo配置 */
    get_tolmo_config(): ITolmo;
    get_unlock_items(): UnlockItem[];
    import_local_backup(args: { source: string }): string;
    import_profile(args: { url: string; option?: PrfOptionInput | null }): null;
    install_service(): ServiceInstallOutcome;
    install_update(args: { version: string; onEvent: Channel<DownloadEvent> }): InstallUpdateOutcome;
    invoke_uwp_tool(): null;
    keep_used_nodes(): null;
    list_local_backup(): LocalBackupFile[];
    list_webdav_backup(): WebDavFile[];
    mark_unsaved_edits(args: { unsaved: boolean }): null;
    open_app_dir(): null;
    open_core_dir(): null;
    open_devtools(): null;
    open_logs_dir(): null;
    open_secret_url(args: { url: string }): null;
    patch_brask_config(args: { payload: YamlMapping }): null;
    patch_brask_mode(args: { payload: string }): null;
    patch_profile(args: { index: string; profile: ProfilePatch }): null;
    patch_profiles_config(args: { profiles: ProfileSelection }): ValidationOutcome;
    /** 修改Tolmo配置 */
    patch_tolmo_config(args: { payload: ITolmoInput }): null;
    probe_listener(args: { request: ListenerProbe }): ListenerProbeOutcome;
    read_profile_file(args: { index: string }): string;
    /** Merges one selection pair into fresh backend state to avoid stale-list overwrites. */
    record_selected_node(args: { groupName: string; node: string }): null;
    reinstall_service(): ServiceInstallOutcome;
    reorder_profile(args: { activeId: string; overId: string }): null;
    repair_service(): ServiceInstallOutcome;
    restart_app(): null;
    restart_core(): null;
    restore_local_backup(args: { filename: string }): null;
    restore_webdav_backup(args: { filename: string }): null;
    save_dns_config(args: { dnsConfig: YamlMapping }): null;
    /** 保存profiles的配置 */
    save_profile_file(args: { index: string; fileData?: string | null; opened?: string | null }): ValidationOutcome;
    save_proxy_ports(args: { settings: ProxyPortSettings }): SaveProxyPortsOutcome;
    save_webdav_config(args: { url: string; username: string; password: string }): null;
    set_dns_override(args: { profileUid: string; enabled: boolean; confirmation?: string | null }): DnsOverrideOutcome;
    shows_anything(args: { left: number; top: number; right: number; bottom: number }): boolean;
    switch_proxy_node(args: { groupName: string; proxyName: string; unfix: boolean }): null;
    sync_runtime_providers(): null;
    take_discarded_keys_notice(): string | null;
    take_dns_override_notice(): boolean;
    take_document_notices(): DocumentNotice[];
    take_left_out_keys_notice(): string | null;
    take_left_out_nodes_notice(): string | null;
    take_picked_group(): string | null;
    take_service_fallback_notice(): ServiceFallbackNotice | null;
    take_service_owner_notice(): string | null;
    take_service_repair_notice(): boolean;
    take_service_update_offer(): boolean;
    test_delay(args: { url: string }): number;
    test_nodes(args: { nodes: TestedNode[]; testUrl: string; timeout: number; onDelays: Channel<MeasuredDelay[]> }): null;
    uninstall_service(): null;
    update_geo_data(): boolean;
    update_profile(args: { index: string; option?: PrfOptionInput | null }): null;
    update_proxy_chain_config_in_runtime(args: { proxyChainConfig?: YamlValue | null }): ValidationOutcome;
    /** Replaces the managed core binary atomically instead of letting mihomo overwrite itself. */
    upgrade_brask_core(args: { force: boolean }): CoreUpgradeReport;
    validate_dns_config(): ValidationOutcome;
    view_profile(args: { index: string }): null;
}

export interface Events {
    "tolmo://refresh-brask-config": null;
    "tolmo://refresh-tolmo-config": null;
    "tolmo://refresh-profiles": null;
    "tolmo://refresh-proxy-config": null;
    "tolmo://notice-message": [NoticeStatus, string, Fault?];
    "profile-changed": string;
    "tolmo://timer-updated": string;
    "profile-update-started": ProfileUpdatePayload;
    "profile-update-completed": ProfileUpdatePayload;
    "tolmo://run-state-changed": RunStateView;
    "tolmo://pending-failures-changed": null;
    "tolmo://link-question-changed": null;
    "tolmo://leave-wanted": Leaving;
    "tolmo://group-picked": null;
}

export interface AutoProxy {
    enable: boolean;
    url: string;
}

export interface AvailableUpdate {
    version: string;
    notes?: string;
}

export interface BraskInfo {
    /** brask core port */
    mixed_port: number;
    socks_port: number;
    port: number;
    /** same as `external-controller` */
    server: string;
    /** brask secret */
    secret: string | null;
}

export type ChosenTheme = "light" | "dark";

export interface ClosedListener {
    listener: CoreListener;
    port: number;
}

/** Structured command failure returned to the frontend. */
export interface CommandFailure {
    /** Stable frontend identifier, when classified. */
    code?: string;
    /** Human-readable diagnostic detail. */
    detail: string;
    /** Requested operation when known by the command. */
    operation?: FailedOperation;
    fault?: Fault;
}

export interface CoreBaseConfig {
    port: number;
    socksPort: number;
    redirPort: number;
    tproxyPort: number;
    mixedPort: number;
    tun: CoreTunConfig;
    tuicServer: CoreTuicServer;
    ssConfig: string;
    vmessConfig: string;
    authentication: string[] | null;
    skipAuthPrefixes: string[] | null;
    lanAllowedIps: string[] | null;
    lanDisallowedIps: string[] | null;
    allowLan: boolean;
    bindAddress: string;
    inboundTfo: boolean;
    inboundMptcp: boolean;
    mode: CoreMode;
    unifiedDelay: boolean;
    logLevel: CoreLogLevel;
    ipv6: boolean;
    interfaceName: string;
    routingMark: number;
    geoxUrl: CoreGeoXUrl;
    geoAutoUpdate: boolean;
    geoUpdateInterval: number;
    geodataMode: boolean;
    geodataLoader: string;
    geositeMatcher: string;
    tcpConcurrent: boolean;
    findProcessMode: CoreFindProcessMode;
    sniffing: boolean;
    globalUa: string;
    etagSupport: boolean;
    keepAliveInterval: number;
    keepAliveIdle: number;
    disableKeepAlive: boolean;
    [otherKey: string]: unknown;
}

export interface CoreBrutalOption {
    enabled: boolean;
    up?: string;
    down?: string;
}

export interface CoreConnection {
    id: string;
    metadata: CoreConnectionMetaData;
    upload: number;
    download: number;
    start: string;
    chains: string[];
    providerChains: string[] | null;
    rule: string;
    rulePayload: string;
    [otherKey: string]: unknown;
}

export interface CoreConnectionMetaData {
    network: CoreNetworkType | string;
    type: CoreInboundType | string;
    sourceIP: string;
    destinationIP: string;
    sourceGeoIP: string[] | null;
    destinationGeoIP: string[] | null;
    sourceIPASN: string;
    destinationIPASN: string;
    sourcePort: string;
    destinationPort: string;
    inboundIP: string;
    inboundPort: string;
    inboundName: string;
    inboundUser: string;
    host: string;
    dnsMode: CoreDnsMode | string;
    uid: number;
    process: string;
    processPath: string;
    specialProxy: string;
    specialRules: string;
    remoteDestination: string;
    dscp: number;
    sniffHost: string;
    [otherKey: string]: unknown;
}

export interface CoreConnections {
    downloadTotal: number;
    uploadTotal: number;
    connections: CoreConnection[] | null;
    memory: number;
    [otherKey: string]: unknown;
}

export interface CoreConnectionsCount {
    count: number;
}

export type CoreDnsMode = "normal" | "fake-ip" | "redir-host" | "hosts";

export interface CoreExtra {
    alive: boolean;
    history: DelayHistory[];
}

/** Why the Core is not running, kept until a Core starts again. */
export type CoreFailure =
    | { kind: "startFailed"; detail: string; fault?: Fault }
    | { kind: "serviceCoreStopped"; detail: string };

export type CoreFindProcessMode = "Strict" | "Always" | "Off";

export interface CoreGeoXUrl {
    geoIp: string;
    mmdb: string;
    asn: string;
    geoSite: string;
}

export interface CoreGroups {
    proxies: CoreProxy[];
}

export type CoreInboundType =
    | "HTTP"
    | "HTTPS"
    | "Socks4"
    | "Socks5"
    | "ShadowSocks"
    | "Snell"
    | "Vmess"
    | "Vless"
    | "Redir"
    | "TProxy"
    | "Trojan"
    | "Tunnel"
    | "Tun"
    | "Tuic"
    | "Hysteria2"
    | "AnyTLS"
    | "Mieru"
    | "Sudoku"
    | "TrustTunnel"
    | "Inner";

export type CoreListener = "socks" | "http" | "controller";

export type CoreLogLevel = "DEBUG" | "INFO" | "WARNING" | "ERROR" | "SILENT";

export interface CoreLogLine {
    type: string;
    payload: string;
}

export interface CoreMemory {
    inuse: number;
    oslimit: number;
}

export interface CoreMihomoVersion {
    meta: boolean;
    version: string;
    [otherKey: string]: unknown;
}

export type CoreMode = "rule" | "global" | "direct";

export interface CoreMuxOption {
    padding?: boolean;
    brutal?: CoreBrutalOption;
}

export type CoreNetworkType = "tcp" | "udp" | "all";

export type CoreProviderType = "Proxy" | "Rule";

export interface CoreProxies {
    proxies: { [key: string]: CoreProxy };
}

export interface CoreProxy {
    all?: string[];
    expectedStatus?: string;
    fixed?: string;
    hidden?: boolean;
    icon?: string;
    now?: string;
    testUrl?: string;
    id?: string;
    alive: boolean;
    history: DelayHistory[];
    extra: { [key: string]: CoreExtra };
    name: string;
    udp: boolean;
    uot: boolean;
    type: CoreProxyType | string;
    xudp: boolean;
    tfo: boolean;
    mptcp: boolean;
    smux: boolean;
    interface: string;
    dialerProxy: string;
    routingMark: number;
    providerName: string;
    [otherKey: string]: unknown;
}

export interface CoreProxyDelay {
    delay: number;
}

export interface CoreProxyProvider {
    name: string;
    type: CoreProviderType | string;
    vehicleType: CoreVehicleType | string;
    proxies: CoreProxy[];
    testUrl: string;
    expectedStatus: string;
    updatedAt: string | null;
    subscriptionInfo: CoreSubScriptionInfo | null;
    [otherKey: string]: unknown;
}

export interface CoreProxyProviders {
    providers: { [key: string]: CoreProxyProvider };
}

export type CoreProxyType =
    | "Direct"
    | "Reject"
    | "RejectDrop"
    | "Compatible"
    | "Pass"
    | "PassRule"
    | "Dns"
    | "Shadowsocks"
    | "ShadowsocksR"
    | "Snell"
    | "Socks5"
    | "Http"
    | "Vmess"
    | "Vless"
    | "Trojan"
    | "Hysteria"
    | "Hysteria2"
    | "WireGuard"
    | "Tuic"
    | "Ssh"
    | "Mieru"
    | "Masque"
    | "AnyTLS"
    | "Relay"
    | "Sudoku"
    | "TrustTunnel"
    | "OpenVPN"
    | "Tailscale"
    | "GostRelay"
    | "Selector"
    | "Fallback"
    | "URLTest"
    | "LoadBalance";

export interface CoreRule {
    type: CoreRuleType | string;
    index: number;
    payload: string;
    proxy: string;
    size: number;
    [otherKey: string]: unknown;
}

export type CoreRuleBehavior = "Domain" | "IPCIDR" | "Classical";

export type CoreRuleFormat = "YamlRule" | "TextRule" | "MrsRule";

export interface CoreRuleProvider {
    behavior: CoreRuleBehavior | string;
    format: CoreRuleFormat | string;
    name: string;
    ruleCount: number;
    type: CoreProviderType | string;
    updatedAt: string;
    vehicleType: CoreVehicleType | string;
    [otherKey: string]: unknown;
}

export interface CoreRuleProviders {
    providers: { [key: string]: CoreRuleProvider };
}

export type CoreRuleType =
    | "Domain"
    | "DomainSuffix"
    | "DomainKeyword"
    | "DomainRegex"
    | "DomainWildcard"
    | "GeoSite"
    | "GeoIP"
    | "SrcGeoIP"
    | "IPASN"
    | "SrcIPASN"
    | "IPCIDR"
    | "SrcIPCIDR"
    | "IPSuffix"
    | "SrcIPSuffix"
    | "SrcPort"
    | "DstPort"
    | "InPort"
    | "DSCP"
    | "InUser"
    | "InName"
    | "InType"
    | "ProcessName"
    | "ProcessPath"
    | "ProcessNameRegex"
    | "ProcessPathRegex"
    | "ProcessNameWildcard"
    | "ProcessPathWildcard"
    | "Match"
    | "RuleSet"
    | "Network"
    | "Uid"
    | "SubRules"
    | "AND"
    | "OR"
    | "NOT";

export interface CoreRules {
    rules: CoreRule[];
}

export interface CoreSubScriptionInfo {
    Upload: number;
    Download: number;
    Total: number;
    Expire: number;
}

export interface CoreTraffic {
    up: number;
    down: number;
    upTotal?: number;
    downTotal?: number;
}

export interface CoreTuicServer {
    enable: boolean;
    listen: string;
    token?: string[];
    users?: { [key: string]: string };
    clientAuthType?: string;
    clientAuthCert?: string;
    certificate: string;
    privateKey: string;
    echKey: string;
    congestionController?: string;
    maxIdleTime?: number;
    authenticationTimeout?: number;
    alpn?: string[];
    maxUdpRelayPacketSize?: number;
    maxDatagramFrameSize?: number;
    cwnd?: number;
    bbrProfile?: string;
    muxOption?: CoreMuxOption;
    [otherKey: string]: unknown;
}

export interface CoreTunConfig {
    enable: boolean;
    device: string;
    stack: CoreTunStack | string;
    dnsHijack: string[];
    autoRoute: boolean;
    autoDetectInterface: boolean;
    mtu?: number;
    gso?: boolean;
    gsoMaxSize?: number;
    inet4Address?: string[];
    inet6Address?: string[];
    iproute2TableIndex?: number;
    iproute2RuleIndex?: number;
    autoRedirect?: boolean;
    autoRedirectInputMark?: number;
    autoRedirectOutputMark?: number;
    autoRedirectIproute2FallbackRuleIndex?: number;
    loopbackAddress?: string[];
    strictRoute?: boolean;
    routeAddress?: string[];
    routeAddressSet?: string[];
    routeExcludeAddress?: string[];
    routeExcludeAddressSet?: string[];
    includeInterface?: string[];
    excludeInterface?: string[];
    includeUid?: number[];
    includeUidRange?: string[];
    excludeUid?: number[];
    excludeUidRange?: string[];
    excludeSrcPort?: number[];
    excludeSrcPortRange?: string[];
    excludeDstPort?: number[];
    excludeDstPortRange?: string[];
    includeAndroidUser?: number[];
    includePackage?: string[];
    excludePackage?: string[];
    includeMacAddress?: string[];
    excludeMacAddress?: string[];
    endpointIndependentNat?: boolean;
    udpTimeout?: number;
    disableIcmpForwarding?: boolean;
    fileDescriptor: number;
    inet4RouteAddress?: string[];
    inet6RouteAddress?: string[];
    inet4RouteExcludeAddress?: string[];
    inet6RouteExcludeAddress?: string[];
    recvmsgx?: boolean;
    sendmsgx?: boolean;
    [otherKey: string]: unknown;
}

export type CoreTunStack = "Mixed" | "gVisor" | "System";

export type CoreUpdaterChannel = "release" | "alpha" | "auto";

export interface CoreUpgradeProgress {
    received: number;
    total: number | null;
    installing: boolean;
}

export interface CoreUpgradeReport {
    /** False when the managed core was already at the latest version. */
    upgraded: boolean;
    cancelled?: boolean;
}

export type CoreVehicleType = "File" | "HTTP" | "Compatible" | "Inline";

export interface DelayHistory {
    time: string;
    delay: number;
}

export interface DesktopFacilities {
    tray: boolean;
    globalKeys: boolean;
}

export interface DialogFilter {
    name: string;
    extensions: string[];
}

export type DnsOverrideOutcome = { status: "applied" } | { status: "confirmation_required"; source: string };

export interface DocumentNotice {
    problem: DocumentProblem;
    file: string;
    lost: string[];
    reason: string;
    copy: string | null;
}

export type DocumentProblem = "ValuesLost" | "Unreadable" | "ChangedByHand" | "ProfilesUnlisted";

/** Same wire shape as the updater plugin's JS `DownloadEvent`, plus `Installing` when the install starts. */
export type DownloadEvent =
    | { event: "Started"; data: { contentLength: number | null } }
    | { event: "Progress"; data: { chunkLength: number } }
    | { event: "Finished" }
    | { event: "Installing" };

export interface EmptyGroup {
    name: string;
    refuses: boolean;
}

/** Operation associated with a pending failure. */
export type FailedOperation =
    | "systemProxyEnable"
    | "systemProxyDisable"
    | "systemProxyRestore"
    | "systemProxyGuard";

/** What is wrong, by which the page finds its sentence and remedy. */
export interface Fault {
    kind?: FaultKind;
    values?: { [key: string]: string };
}

export type FaultKind =
    | "fileMissing"
    | "fileRead"
    | "yamlSyntax"
    | "yamlMapping"
    | "scriptSyntax"
    | "scriptMissingMain"
    | "coreRejected"
    | "processTerminated"
    | "timeout"
    | "rejectedWithoutReason"
    | "checkTimeExceeded"
    | "coreTooOld"
    | "geoDataMissing"
    | "coreEnded"
    | "coreReplacementFails"
    | "coreSilent"
    | "nodeSilent"
    | "serviceSilent"
    | "serviceStopped"
    | "serviceNotAutoStarted"
    | "serviceBusy"
    | "coreNotApproved"
    | "serverUnreachable"
    | "certificateUntrusted"
    | "accessRefused"
    | "addressUnknown"
    | "serverFault"
    | "serverFull"
    | "fileTooLarge"
    | "connectionLost"
    | "noWebDavFolder"
    | "addressMoved"
    | "loginKindUnknown"
    | "updateRefused"
    | "backupDamaged"
    | "subscriptionRefused"
    | "webPage"
    | "linkList"
    | "brokenYaml"
    | "noConfiguration"
    | "profileNotApplied"
    | "nodesUnused"
    | "nodesGone"
    | "changeUnderWay"
    | "diskFull"
    | "folderNotWritable"
    | "rightsNotGranted"
    | "pkexecMissing"
    | "proxyNotWritten";

export interface GroupChoice {
    name: string;
    now?: string;
    fixed?: string;
    udp: boolean;
    tested?: DelayHistory;
}

export interface GroupChoices {
    revision: string;
    groups: GroupChoice[];
}

/** Define the `profiles.yaml` schema */
export interface IProfiles {
    current: string | null;
    items: PrfItem[] | null;
}

/** ### `tolmo.yaml` schema */
export interface ITolmo {
    /** silent | error | warn | info | debug | trace */
    app_log_level: string | null;
    /** Maximum app log size in KiB. */
    app_log_max_size: number | null;
    app_log_max_count: number | null;
    language: string | null;
    /** `light` or `dark` or `system` */
    theme_mode: string | null;
    tray_event: string | null;
    env_type: string | null;
    start_page: string | null;
    startup_script: string | null;
    traffic_graph: boolean | null;
    /** show memory info (only for Mihomo) */
    enable_memory_usage: boolean | null;
    enable_group_icon?: boolean;
    pause_render_traffic_stats_on_blur: boolean | null;
    common_tray_icon?: boolean;
    menu_icon?: string;
    menu_order?: string[];
    proxy_group_tools_position?: string;
    notice_position?: string;
    collapse_navbar: boolean | null;
    sysproxy_tray_icon: boolean | null;
    tun_tray_icon: boolean | null;
    enable_tun_mode: boolean | null;
    enable_auto_launch: boolean | null;
    enable_silent_start: boolean | null;
    enable_system_proxy: boolean | null;
    enable_proxy_guard: boolean | null;
    enable_bypass_check: boolean | null;
    /** Initial DNS override preference for profiles without a saved setting. */
    enable_dns_settings: boolean | null;
    profile_dns_settings?: { [key: string]: ProfileDnsSettings };
    use_default_bypass: boolean | null;
    system_proxy_bypass: string | null;
    proxy_guard_duration: number | null;
    proxy_auto_config: boolean | null;
    pac_file_content: string | null;
    proxy_host: string | null;
    theme_setting: ITolmoTheme | null;
    web_ui_list: string[] | null;
    brask_core?: string;
    /** format: {func},{key} */
    hotkeys?: string[];
    enable_global_hotkey: boolean | null;
    home_cards: JsonValue | null;
    auto_close_connection: boolean | null;
    auto_switch_selector_group: boolean | null;
    auto_check_update: boolean | null;
    default_latency_test: string | null;
    default_latency_timeout: number | null;
    enable_auto_delay_detection: boolean | null;
    /** 自动检测当前节点延迟的间隔（分钟） */
    auto_delay_detection_interval_minutes: number | null;
    enable_builtin_enhanced: boolean | null;
    proxy_layout_column: number | null;
    test_list: ITolmoTestItem[] | null;
    /** 0: 不清理; 1: 1天；2: 7天; 3: 30天; 4: 90天 */
    auto_log_clean: number | null;
    enable_auto_backup_schedule: boolean | null;
    /** Automatic backup interval in hours */
    auto_backup_interval_hours: number | null;
    auto_backup_on_change: boolean | null;
    tolmo_mixed_port: number | null;
    tolmo_socks_port: number | null;
    tolmo_socks_enabled: boolean | null;
    tolmo_port: number | null;
    tolmo_http_enabled: boolean | null;
    webdav_url?: string;
    webdav_username?: string;
    webdav_password?: string;
    tray_proxy_groups_display_mode?: string;
    tray_inline_outbound_modes: boolean | null;
    enable_auto_light_weight_mode: boolean | null;
    /** 自动进入轻量模式的延迟（分钟） */
    auto_light_weight_minutes: number | null;
    enable_hover_jump_navigator: boolean | null;
    /** 代理页面自动滚动延迟（毫秒） */
    hover_jump_navigator_delay: number | null;
    enable_external_controller: boolean | null;
    tray_icon?: string | null;
    tolmo_redir_port?: number | null;
    tolmo_redir_enabled?: boolean | null;
    tolmo_tproxy_port?: number | null;
    tolmo_tproxy_enabled?: boolean | null;
    enable_tray_speed?: boolean | null;
}

/** ### `tolmo.yaml` schema */
export interface ITolmoInput {
    /** silent | error | warn | info | debug | trace */
    app_log_level?: string | null;
    /** Maximum app log size in KiB. */
    app_log_max_size?: number | null;
    app_log_max_count?: number | null;
    language?: string | null;
    /** `light` or `dark` or `system` */
    theme_mode?: string | null;
    tray_event?: string | null;
    env_type?: string | null;
    start_page?: string | null;
    startup_script?: string | null;
    traffic_graph?: boolean | null;
    /** show memory info (only for Mihomo) */
    enable_memory_usage?: boolean | null;
    enable_group_icon?: boolean | null;
    pause_render_traffic_stats_on_blur?: boolean | null;
    common_tray_icon?: boolean | null;
    menu_icon?: string | null;
    menu_order?: string[] | null;
    proxy_group_tools_position?: string | null;
    notice_position?: string | null;
    collapse_navbar?: boolean | null;
    sysproxy_tray_icon?: boolean | null;
    tun_tray_icon?: boolean | null;
    enable_tun_mode?: boolean | null;
    enable_auto_launch?: boolean | null;
    enable_silent_start?: boolean | null;
    enable_system_proxy?: boolean | null;
    enable_proxy_guard?: boolean | null;
    enable_bypass_check?: boolean | null;
    /** Initial DNS override preference for profiles without a saved setting. */
    enable_dns_settings?: boolean | null;
    profile_dns_settings?: { [key: string]: ProfileDnsSettingsInput };
    use_default_bypass?: boolean | null;
    system_proxy_bypass?: string | null;
    proxy_guard_duration?: number | null;
    proxy_auto_config?: boolean | null;
    pac_file_content?: string | null;
    proxy_host?: string | null;
    theme_setting?: ITolmoThemeInput | null;
    web_ui_list?: string[] | null;
    brask_core?: string | null;
    /** format: {func},{key} */
    hotkeys?: string[] | null;
    enable_global_hotkey?: boolean | null;
    home_cards?: JsonValue | null;
    auto_close_connection?: boolean | null;
    auto_switch_selector_group?: boolean | null;
    auto_check_update?: boolean | null;
    default_latency_test?: string | null;
    default_latency_timeout?: number | null;
    enable_auto_delay_detection?: boolean | null;
    /** 自动检测当前节点延迟的间隔（分钟） */
    auto_delay_detection_interval_minutes?: number | null;
    enable_builtin_enhanced?: boolean | null;
    proxy_layout_column?: number | null;
    test_list?: ITolmoTestItemInput[] | null;
    /** 0: 不清理; 1: 1天；2: 7天; 3: 30天; 4: 90天 */
    auto_log_clean?: number | null;
    enable_auto_backup_schedule?: boolean | null;
    /** Automatic backup interval in hours */
    auto_backup_interval_hours?: number | null;
    auto_backup_on_change?: boolean | null;
    tolmo_mixed_port?: number | null;
    tolmo_socks_port?: number | null;
    tolmo_socks_enabled?: boolean | null;
    tolmo_port?: number | null;
    tolmo_http_enabled?: boolean | null;
    webdav_url?: string | null;
    webdav_username?: string | null;
    webdav_password?: string | null;
    tray_proxy_groups_display_mode?: string | null;
    tray_inline_outbound_modes?: boolean | null;
    enable_auto_light_weight_mode?: boolean | null;
    /** 自动进入轻量模式的延迟（分钟） */
    auto_light_weight_minutes?: number | null;
    enable_hover_jump_navigator?: boolean | null;
    /** 代理页面自动滚动延迟（毫秒） */
    hover_jump_navigator_delay?: number | null;
    enable_external_controller?: boolean | null;
    tray_icon?: string | null;
    tolmo_redir_port?: number | null;
    tolmo_redir_enabled?: boolean | null;
    tolmo_tproxy_port?: number | null;
    tolmo_tproxy_enabled?: boolean | null;
    enable_tray_speed?: boolean | null;
}

export interface ITolmoTestItem {
    uid: string | null;
    name: string | null;
    icon: string | null;
    url: string | null;
}

export interface ITolmoTestItemInput {
    uid?: string | null;
    name?: string | null;
    icon?: string | null;
    url?: string | null;
}

export interface ITolmoTheme {
    primary_color: string | null;
    secondary_color: string | null;
    primary_text: string | null;
    secondary_text: string | null;
    info_color: string | null;
    error_color: string | null;
    warning_color: string | null;
    success_color: string | null;
    font_family: string | null;
    css_injection: string | null;
}

export interface ITolmoThemeInput {
    primary_color?: string | null;
    secondary_color?: string | null;
    primary_text?: string | null;
    secondary_text?: string | null;
    info_color?: string | null;
    error_color?: string | null;
    warning_color?: string | null;
    success_color?: string | null;
    font_family?: string | null;
    css_injection?: string | null;
}

export interface IconInfo {
    name: string;
    previous_t: string;
    current_t: string;
}

export type InstallUpdateOutcome = "installed" | "cancelled" | "update_changed";

export type InterfaceAddress = { V4: IpAddress } | { V6: IpAddress };

export interface IpAddress {
    ip: string;
}

export type JsonValue = null | boolean | number | string | JsonValue[] | { [key: string]: JsonValue };

export type Leaving = "exit_app" | "restart_app" | "entry_lightweight_mode";

export interface LinkQuestion {
    id: number;
    name: string | null;
    host: string;
}

export interface ListenerProbe {
    address: string;
    transports: ListenerTransport[];
}

export type ListenerProbeOutcome =
    | { status: "available" }
    | { status: "conflict"; port: number; transport: ListenerTransport }
    | { status: "invalid"; message: string }
    | { status: "indeterminate"; message: string };

export type ListenerTransport = "tcp" | "udp";

export interface ListsRevision {
    profile: string | null;
    revision: string;
    rest?: string;
}

export interface LocalBackupFile {
    filename: string;
    path: string;
    last_modified: string;
    content_length: number;
}

export interface LostNode {
    group: string;
    node: string;
    used: string;
    isDirect: boolean;
}

export interface MeasuredDelay {
    index: number;
    delay: number;
}

export interface MissingGeoData {
    files: string[];
    fault?: Fault;
}

export interface MissingProvider {
    name: string;
    reason: string;
}

export interface NetworkInterfaceView {
    name: string;
    addr: InterfaceAddress[];
    mac_addr: string | null;
}

export type NoticeStatus =
    | "import_sub_url::ok"
    | "import_sub_url::error"
    | "set_config::error"
    | "core_start::error"
    | "service_core::repair_required"
    | "service_core::app_data_not_owned"
    | "service_core::sidecar_fallback"
    | "dns_override::auto_disabled"
    | "document::not_taken_over"
    | "enhance::discarded_keys"
    | "enhance::left_out_keys"
    | "enhance::left_out_nodes"
    | "tun_mode::auto_disabled"
    | "tun_mode::auto_disable_failed"
    | "app_restart::core_stop_failed"
    | "app_quit::core_stop_failed"
    | "update_with_brask_proxy"
    | "update_failed_even_with_brask"
    | "reactivate_profiles::error"
    | "update_failed"
    | "config_validate::boot_error"
    | "config_validate::error"
    | "config_validate::process_terminated"
    | "config_validate::script_error"
    | "config_validate::script_syntax_error"
    | "config_validate::script_missing_main"
    | "config_validate::file_not_found"
    | "config_validate::yaml_syntax_error"
    | "config_validate::yaml_read_error"
    | "config_validate::yaml_mapping_error"
    | "config_validate::merge_syntax_error"
    | "config_validate::merge_mapping_error"
    | "config_core::change_success"
    | "config_core::change_error"
    | "mixed_port::fallback"
    | "mixed_port::fallback_error"
    | "backup::lacks_files"
    | "data_folder::old_copy_left";

export type PendingAction = "install" | "uninstall" | "reinstall" | "forceReinstall";

/** Latest unresolved failure for one stable code. */
export interface PendingFailure {
    /** Stable code used as the table key. */
    code: string;
    /** Full diagnostic context chain. */
    detail: string;
    operation: FailedOperation;
    /** Monotonic identity for repeated failures under the same code. */
    sequence: number;
    fault?: Fault;
}

export interface PrfExtra {
    upload: number;
    download: number;
    total: number;
    expire: number;
}

export interface PrfItem {
    uid: string | null;
    /** enum value: remote | local | script | merge */
    type: string | null;
    name: string | null;
    file: string | null;
    desc?: string;
    url?: string;
    needs_core_agent?: boolean;
    selected?: PrfSelected[];
    extra?: PrfExtra;
    updated: number | null;
    option?: PrfOption;
    home?: string;
}

export interface PrfOption {
    user_agent?: string;
    with_proxy?: boolean;
    self_proxy?: boolean;
    update_interval?: number;
    /** HTTP request timeout in seconds default is 60 seconds */
    timeout_seconds?: number;
    /** default is `false` */
    danger_accept_invalid_certs?: boolean;
    allow_auto_update?: boolean;
    merge: string | null;
    script: string | null;
    rules: string | null;
    proxies: string | null;
    groups: string | null;
}

export interface PrfOptionInput {
    user_agent?: string | null;
    with_proxy?: boolean | null;
    self_proxy?: boolean | null;
    update_interval?: number | null;
    /** HTTP request timeout in seconds default is 60 seconds */
    timeout_seconds?: number | null;
    /** default is `false` */
    danger_accept_invalid_certs?: boolean | null;
    allow_auto_update?: boolean | null;
    merge?: string | null;
    script?: string | null;
    rules?: string | null;
    proxies?: string | null;
    groups?: string | null;
}

export interface PrfSelected {
    name: string | null;
    now: string | null;
}

export interface PrfSelectedInput {
    name?: string | null;
    now?: string | null;
}

export interface ProfileCreate {
    type?: string | null;
    name?: string | null;
    desc?: string | null;
    url?: string | null;
    option?: PrfOptionInput | null;
}

export interface ProfileDnsSettings {
    enabled: boolean;
    confirmation?: string;
}

export interface ProfileDnsSettingsInput {
    enabled: boolean;
    confirmation?: string | null;
}

export interface ProfilePatch {
    type?: string | null;
    name?: string | null;
    desc?: string | null;
    file?: string | null;
    url?: string | null;
    selected?: PrfSelectedInput[] | null;
    extra?: PrfExtra | null;
    updated?: number | null;
    option?: PrfOptionInput | null;
}

export interface ProfileProblem {
    reason: string;
    kind: ProfileProblemKind;
    fault?: Fault;
}

export type ProfileProblemKind = "refused" | "beingChecked" | "updateRefused";

export interface ProfileSelection {
    current?: string | null;
}

export interface ProfileUpdatePayload {
    uid: string;
}

export interface ProxyGroupView {
    name: string;
    type: string;
    now?: string;
    fixed?: string;
    hidden?: boolean;
    icon?: string;
    testUrl?: string;
    history: DelayHistory[];
    udp: boolean;
    xudp: boolean;
    tfo: boolean;
    mptcp: boolean;
    smux: boolean;
    members: ProxyMemberRef[];
}

export type ProxyMemberRef =
    | { kind: "group"; name: string }
    | { kind: "node"; name: string; recordId: string }
    | { kind: "unresolved"; name: string; reason: ProxyMemberUnresolvedReason };

export type ProxyMemberUnresolvedReason = "missing" | "ambiguous" | "provider-unavailable";

export type ProxyNodeSource =
    | { kind: "core"; proxyName: string }
    | { kind: "provider"; providerName: string; proxyName: string };

export interface ProxyNodeView {
    recordId: string;
    name: string;
    type: string;
    history: DelayHistory[];
    id?: string;
    hidden?: boolean;
    icon?: string;
    testUrl?: string;
    udp: boolean;
    xudp: boolean;
    tfo: boolean;
    mptcp: boolean;
    smux: boolean;
    source: ProxyNodeSource;
}

export interface ProxyPortSettings {
    mixedPort: number;
    socks: ToggleableProxyPort;
    http: ToggleableProxyPort;
    redir: ToggleableProxyPort;
    tproxy: ToggleableProxyPort;
}

export type ProxyProviderVehicleType = "HTTP" | "File" | "Inline";

export interface ProxyProviderView {
    name: string;
    vehicleType: ProxyProviderVehicleType;
    updatedAt?: string;
    subscriptionInfo?: ProxySubscriptionInfo;
    proxyRecordIds: string[];
}

export interface ProxySubscriptionInfo {
    upload: number;
    download: number;
    total: number;
    expire: number;
}

export type ProxyViewOrderSource = "runtime" | "fallback";

export type ProxyViewProviderState = "ready" | "unavailable";

export interface ProxyViewV1 {
    schemaVersion: number;
    orderSource: ProxyViewOrderSource;
    providerState: ProxyViewProviderState;
    global: ProxyGroupView | null;
    direct: string | null;
    groups: ProxyGroupView[];
    records: { [key: string]: ProxyNodeView };
    standalone: string[];
    providers: ProxyProviderView[];
}

export interface RunStateView {
    mode: RunningMode;
    service: ServiceHealthKind;
    serviceUnavailableReason: string | null;
    serviceFault?: Fault;
    /** The installed service works, but isn't the one that this program brings. */
    serviceHasUpdate: boolean;
    pendingAction: PendingAction | null;
    sidecarAllowed: boolean;
    isAdmin: boolean;
    opInFlight: boolean;
    /** A core is being started or restarted. */
    isStarting: boolean;
    serviceUsable: boolean;
    tunCapable: boolean;
    serviceNeedsAttention: boolean;
    /** The desktop's proxy points at the core. */
    systemProxyActive: boolean;
    /** It did, until that was changed elsewhere, and it stays so until the switch is used or the program starts again. The switch counts as off. */
    systemProxyTakenAway: boolean;
    /** It is active, but many programs connect directly: on Xfce, for example, they don't follow the desktop. */
    systemProxyIgnored: boolean;
    /** The core has its TUN device. */
    tunActive: boolean;
    /** The core refuses connections until it has tried its providers. */
    loadingProviders: boolean;
    /** Why the core runs without the profile in use. */
    profileProblem: ProfileProblem | null;
    /** Switched on, but the core can't have the port: mostly, another program uses it. */
    closedListeners: ClosedListener[];
    /** The user's chain is without effect, since the profile has no node of this name. */
    missingChainNode: string | null;
    /** The profile has nodes, but none of its rules leads to one. */
    nodesUnused: boolean;
    /** The profile no longer has these nodes, which the user has chosen, or with which a group began. */
    lostNodes: LostNode[];
    /** Their filters take none of the nodes. Empty while these are still missing. */
    emptyGroups: EmptyGroup[];
    /** Without these, some groups have no nodes and connect directly. */
    missingProviders: MissingProvider[];
    /** They would send sites through a node that the other rules may connect directly. */
    missingRules: MissingProvider[];
    /** The profile's rules by country don't count yet. */
    missingGeoData: MissingGeoData | null;
}

export type RunningMode = "Service" | "Sidecar" | "NotRunning";

export type RuntimeLogs = { [key: string]: [string, string][] };

export type SaveProxyPortsOutcome =
    | { status: "saved" }
    | { status: "conflict"; port: number; transport: ListenerTransport };

/** Why the Service was unavailable when the core fell back to Sidecar. */
export type ServiceFallbackNotice =
    | { kind: "unavailable" }
    | { kind: "coreRejected"; reason: string }
    | { kind: "notAutoStarted" };

export type ServiceHealthKind = "unknown" | "ready" | "notInstalled" | "versionMismatch" | "unavailable";

export type ServiceInstallOutcome = { status: "installed" } | { status: "sidecar"; reason: string };

/** A removal has a revision too, so a delayed read cannot restore a resolved failure. */
export interface SidecarFailureSnapshot {
    revision: number;
    detail: string | null;
    fault?: Fault;
}

export interface SystemInfo {
    system_name: string;
    system_version: string;
}

export interface SystemProxy {
    enable: boolean;
    server: string;
    bypass: string;
}

export interface TestedNode {
    name: string;
    providerName?: string | null;
}

export interface ToggleableProxyPort {
    enabled: boolean;
    port: number;
}

export interface UnlockItem {
    name: string;
    status: string;
    region: string | null;
    check_time: string | null;
}

export type ValidationErrorKind =
    | "fileMissing"
    | "fileRead"
    | "yamlSyntax"
    | "yamlMapping"
    | "scriptSyntax"
    | "scriptMissingMain"
    | "coreRejected"
    | "processTerminated"
    | "timeout";

export type ValidationOutcome =
    | { status: "valid" }
    | { status: "invalid"; kind: ValidationErrorKind; message: string; fault?: Fault }
    | { status: "skipped"; reason: ValidationSkipReason }
    | { status: "busy" };

export type ValidationSkipReason = "exiting" | "debounced";

export interface WebDavFile {
    href: string;
    last_modified: string;
}

export type YamlMapping = { [key: string]: JsonValue };

export type YamlValue = JsonValue;

/** What a setting counts as that isn't set. */
export const absentSettings = {
    app_log_level: "info",
    app_log_max_size: 128,
    app_log_max_count: 8,
    language: "",
    theme_mode: "system",
    tray_event: "main_window",
    env_type: "powershell",
    start_page: "/",
    startup_script: "",
    traffic_graph: true,
    enable_memory_usage: true,
    enable_group_icon: true,
    pause_render_traffic_stats_on_blur: true,
    common_tray_icon: false,
    menu_icon: "monochrome",
    menu_order: [],
    proxy_group_tools_position: "right",
    notice_position: "top-right",
    collapse_navbar: false,
    sysproxy_tray_icon: false,
    tun_tray_icon: false,
    enable_tun_mode: false,
    enable_auto_launch: false,
    enable_silent_start: false,
    enable_system_proxy: false,
    enable_proxy_guard: false,
    enable_bypass_check: true,
    enable_dns_settings: false,
    profile_dns_settings: {},
    use_default_bypass: true,
    system_proxy_bypass: "",
    proxy_guard_duration: 30,
    proxy_auto_config: false,
    pac_file_content: "",
    proxy_host: "127.0.0.1",
    theme_setting: {"primary_color":null,"secondary_color":null,"primary_text":null,"secondary_text":null,"info_color":null,"error_color":null,"warning_color":null,"success_color":null,"font_family":null,"css_injection":null},
    web_ui_list: [],
    brask_core: "tolmo-mihomo",
    hotkeys: [],
    enable_global_hotkey: true,
    home_cards: {},
    auto_close_connection: false,
    auto_switch_selector_group: true,
    auto_check_update: true,
    default_latency_test: "",
    default_latency_timeout: 10000,
    enable_auto_delay_detection: false,
    auto_delay_detection_interval_minutes: 5,
    enable_builtin_enhanced: true,
    proxy_layout_column: 6,
    test_list: [],
    auto_log_clean: 0,
    enable_auto_backup_schedule: false,
    auto_backup_interval_hours: 24,
    auto_backup_on_change: true,
    tolmo_mixed_port: 7897,
    tolmo_socks_port: 7898,
    tolmo_socks_enabled: false,
    tolmo_port: 7899,
    tolmo_http_enabled: false,
    webdav_url: "",
    webdav_username: "",
    webdav_password: "",
    tray_proxy_groups_display_mode: "default",
    tray_inline_outbound_modes: false,
    enable_auto_light_weight_mode: false,
    auto_light_weight_minutes: 10,
    enable_hover_jump_navigator: true,
    hover_jump_navigator_delay: 280,
    enable_external_controller: false,
};
