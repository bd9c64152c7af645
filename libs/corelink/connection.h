// The connections that go through the core.
#pragma once

#include "corelink/keys.h"
#include "corelink/words.h"

namespace tolmo::corelink {

// Where a connection comes from and goes to. Addresses and ports are texts.
struct ConnectionMetaData {
    Open<NetworkType> network;
    Open<InboundType> type;
    Text source_ip;
    Text destination_ip;
    // Unlike the texts around them, these two can be absent as well as empty, so test them before
    // reading an entry.
    std::optional<std::vector<Text>> source_geo_ip;
    std::optional<std::vector<Text>> destination_geo_ip;
    Text source_ip_asn;
    Text destination_ip_asn;
    Text source_port;
    Text destination_port;
    Text inbound_ip;
    Text inbound_port;
    Text inbound_name;
    Text inbound_user;
    Text host;
    Open<DnsMode> dns_mode;
    // Starts at 0, which is also a valid user id on Unix: the value alone can't tell "not filled
    // in" from root.
    std::uint32_t uid = 0;
    Text process;
    Text process_path;
    Text special_proxy;
    Text special_rules;
    Text remote_destination;
    // The DSCP field of an IP header has six bits, so its values end at 63 and fit. Streams
    // usually print this type as a character; convert it to a wider integer first.
    std::uint8_t dscp = 0;
    Text sniff_host;
    Mapping extra_keys;

    // The rule fits names such as `source_port`, which becomes "sourcePort". It can't know that
    // "IP" and "ASN" stay in capitals, so the seven rows with such a word spell out their key; a
    // new one needs the same.
    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&ConnectionMetaData::network>(),
        field<&ConnectionMetaData::type>(),
        field<&ConnectionMetaData::source_ip>().key("sourceIP"),
        field<&ConnectionMetaData::destination_ip>().key("destinationIP"),
        field<&ConnectionMetaData::source_geo_ip>().key("sourceGeoIP"),
        field<&ConnectionMetaData::destination_geo_ip>().key("destinationGeoIP"),
        field<&ConnectionMetaData::source_ip_asn>().key("sourceIPASN"),
        field<&ConnectionMetaData::destination_ip_asn>().key("destinationIPASN"),
        field<&ConnectionMetaData::source_port>(),
        field<&ConnectionMetaData::destination_port>(),
        field<&ConnectionMetaData::inbound_ip>().key("inboundIP"),
        field<&ConnectionMetaData::inbound_port>(),
        field<&ConnectionMetaData::inbound_name>(),
        field<&ConnectionMetaData::inbound_user>(),
        field<&ConnectionMetaData::host>(),
        field<&ConnectionMetaData::dns_mode>(),
        field<&ConnectionMetaData::uid>(),
        field<&ConnectionMetaData::process>(),
        field<&ConnectionMetaData::process_path>(),
        field<&ConnectionMetaData::special_proxy>(),
        field<&ConnectionMetaData::special_rules>(),
        field<&ConnectionMetaData::remote_destination>(),
        field<&ConnectionMetaData::dscp>(),
        field<&ConnectionMetaData::sniff_host>(),
        other_keys<&ConnectionMetaData::extra_keys>(),
    };
};

// One entry of `Connections::connections`. It and its `metadata` each have their own `extra_keys`,
// so what is left over on one level doesn't mix with the other.
struct Connection {
    Text id;
    ConnectionMetaData metadata;
    // With 32 bits the count would wrap at 4 GiB. Being unsigned, a difference of two readings
    // wraps too if the later one is smaller.
    std::uint64_t upload = 0;  // in bytes, as `download`
    std::uint64_t download = 0;
    Text start;
    std::vector<Text> chains;  // the node, and the groups that led to it
    // May be absent, whereas `chains` is at least an empty list.
    std::optional<std::vector<Text>> provider_chains;
    Text rule;
    Text rule_payload;
    Mapping extra_keys;

    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&Connection::id>(),
        field<&Connection::metadata>(),
        field<&Connection::upload>(),
        field<&Connection::download>(),
        field<&Connection::start>(),
        field<&Connection::chains>(),
        field<&Connection::provider_chains>(),
        field<&Connection::rule>(),
        field<&Connection::rule_payload>(),
        other_keys<&Connection::extra_keys>(),
    };
};

// Serves both the single request `get_connections`, whose answer is read into it and written
// again, and the feed `ws_connections`, whose messages go to the page unchanged and only take
// their shape from here.
struct Connections {
    // The totals are values of their own and are not summed up from `connections`.
    std::uint64_t download_total = 0;
    std::uint64_t upload_total = 0;
    // No list and an empty list are different states here; look whether there is one before
    // counting entries.
    std::optional<std::vector<Connection>> connections;
    std::uint64_t memory = 0;
    Mapping extra_keys;

    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&Connections::download_total>(),  field<&Connections::upload_total>(),
        field<&Connections::connections>(),     field<&Connections::memory>(),
        other_keys<&Connections::extra_keys>(),
    };
};

}  // namespace tolmo::corelink
