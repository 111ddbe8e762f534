"""Connections through SSH, with OpenSSH's client: ports, displays and agents."""

import concurrent.futures
import contextlib
import glob
import os
import queue
import socket
import subprocess
import threading

import paramiko
import tervox
from tervox import FOLDER, run, wait_for


REMOTE_ONLY = """
    AccessControl {
      Login { AllowUsers{*} }
      RemotePortForwarding { AllowUsers{*} }
    }"""


class Host:
    """Listens on a free port, and serves each connection in a thread."""

    def __init__(self, serve, address="127.0.0.1"):
        family = socket.AF_INET6 if ":" in address else socket.AF_INET
        self.listener = socket.create_server((address, 0), family=family)
        self.port = self.listener.getsockname()[1]
        self.serve = serve
        threading.Thread(target=self.run, daemon=True).start()

    def run(self):
        with contextlib.suppress(OSError):
            while True:
                threading.Thread(target=self.serve, args=[self.listener.accept()[0]],
                                 daemon=True).start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.listener.shutdown(socket.SHUT_RDWR)
        self.listener.close()


def read_all(connection):
    return b"".join(iter(lambda: connection.recv(1 << 16), b""))


def reverse(connection):
    """Answers once the client has sent everything."""
    with connection:
        connection.sendall(read_all(connection)[::-1])


def ask(address, data, connection=None):
    with connection or socket.create_connection(address, 20) as connection:
        connection.settimeout(60)
        connection.sendall(data)
        connection.shutdown(socket.SHUT_WR)
        return read_all(connection)


def setUpModule():
    with open("/etc/hosts", "w") as file:
        file.write("::1 localhost\n127.0.0.1 localhost\n127.0.0.1 neighbour.example\n")


class ForwardingTest(tervox.DaemonTest):
    def connect(self, options="", *client_options):
        """Opens the connection that `ask_client` uses."""
        self.log_in(options)
        self.ssh.remove("-q")
        control = f"{FOLDER}/control-{self.user.name}"
        self.ssh += ["-S", control]
        master = subprocess.Popen([*self.ssh, "-MN", *client_options, "127.0.0.1"],
                                  stderr=subprocess.DEVNULL)
        self.addCleanup(master.wait, 20)
        self.addCleanup(subprocess.run, [*self.ssh, "-q", "-O", "exit", "127.0.0.1"])
        wait_for(lambda: os.path.exists(control), "the connection")

    def ask_client(self, *command, **options):
        """Runs OpenSSH's client on the connection that is open."""
        return subprocess.run([*self.ssh, *command, "127.0.0.1"], capture_output=True, timeout=60,
                              **options)

    def forward(self, target):
        """Forwards a local port to the target, and returns its address."""
        with socket.create_server(("127.0.0.1", 0)) as free:
            port = free.getsockname()[1]
        self.assertEqual(self.ask_client("-O", "forward", "-L", f"{port}:{target}").returncode, 0)
        return "127.0.0.1", port

    def send_and_leave(self, host, data):
        seen = len(self.daemon.log())
        with paramiko.Transport(("127.0.0.1", self.daemon.port)) as client:
            client.connect(username=self.user.name, password=self.user.password)
            channel = client.open_channel("direct-tcpip", ("127.0.0.1", host.port), ("", 0))
            channel.sendall(data)
            channel.close()
            client.global_request("has-all-arrived")
        wait_for(lambda: "Connection closed" in self.daemon.log()[seen:], "the connection's end")
        return channel

    def test_local_ports(self):
        self.connect()
        data = [os.urandom(3_000_000) for _ in range(10)]
        with Host(reverse) as host, concurrent.futures.ThreadPoolExecutor(10) as pool:
            # localhost is also ::1, where the host doesn't listen.
            port = self.forward(f"localhost:{host.port}")
            answers = pool.map(lambda each: ask(port, each), data)
            self.assertEqual(list(answers), [each[::-1] for each in data])
            single = self.ask_client("-W", f"127.0.0.1:{host.port}", input=data[0])
            self.assertEqual(single.stdout, data[0][::-1])

    def test_connections_belong_to_the_user(self):
        """As firewalls and ident see them."""
        self.connect("""AccessControl {
            Login { AllowUsers{*} }
            PortForwarding { AllowUsers{*} }
            RemotePortForwarding { AllowUsers{*} } }""")
        user = int(run(f"id -u {self.user.name}"))
        owners = queue.Queue()

        def tell_owner(connection):
            with connection:
                owners.put(get_owners(connection.getpeername()[1], host.port))

        with Host(tell_owner) as host:
            self.ask_client("-W", f"127.0.0.1:{host.port}", input=b"")
            self.assertEqual(owners.get(timeout=20), [user])
        with Host(reverse) as host:
            forward = ("-O", "forward", "-R", f"0:127.0.0.1:{host.port}")
            port = int(self.ask_client(*forward).stdout)
            with socket.create_connection(("127.0.0.1", port)) as client:
                peer = client.getsockname()[1]
                wait_for(lambda: get_owners(port, peer) == [user], "its acceptance as the user")

    def test_half_closed_host_still_receives(self):
        self.connect()
        heard = []

        def greet_and_listen(connection):
            connection.sendall(b"hello")
            connection.shutdown(socket.SHUT_WR)
            heard.append(read_all(connection))

        with Host(greet_and_listen) as host:
            with socket.create_connection(self.forward(f"127.0.0.1:{host.port}")) as connection:
                self.assertEqual(read_all(connection), b"hello")
                connection.sendall(b"x" * 1_000_000)
            wait_for(lambda: heard == [b"x" * 1_000_000], "the rest")

    def test_slow_host_gets_all_that_was_accepted(self):
        """Also when the client leaves without waiting for the channel's end."""
        self.log_in("PortForwardReceiveWindow 33554432\nPortForwardMaxPacket 65792")
        data = os.urandom(24_000_000)  # more than the sockets' buffers hold
        has_left = threading.Event()
        heard = queue.Queue()

        def listen_late(connection):
            connection.shutdown(socket.SHUT_WR)
            has_left.wait(60)
            heard.put(read_all(connection))

        with Host(listen_late) as host:
            channel = self.send_and_leave(host, data)
            self.assertEqual(channel.out_max_packet_size, 35000)  # the server's limit
            has_left.set()
            self.assertEqual(len(heard.get(timeout=60)), len(data))

    def test_host_that_still_talks_gets_all_that_was_accepted(self):
        self.log_in("PortForwardReceiveWindow 33554432")
        has_left = threading.Event()
        heard = queue.Queue()

        def answer_late(connection):
            has_left.wait(60)
            count = 0
            with connection, contextlib.suppress(OSError):
                while data := connection.recv(1 << 16):
                    count += len(data)
                    connection.sendall(data * 2)
            heard.put(count)

        for size in (500_000, 24_000_000):  # what the sockets' buffers hold, and more
            has_left.clear()
            with Host(answer_late) as host:
                self.send_and_leave(host, bytes(size))
                has_left.set()
                self.assertEqual(heard.get(timeout=60), size)

    def test_socks(self):
        with socket.create_server(("127.0.0.1", 0)) as free:
            proxy = free.getsockname()
        self.connect("", "-D", f"127.0.0.1:{proxy[1]}")
        with Host(reverse, "::1") as host, socket.create_connection(proxy) as connection:
            connection.sendall(b"\5\1\0")
            self.assertEqual(connection.recv(2), b"\5\0")
            name = b"localhost"
            connection.sendall(b"\5\1\0\3%c%s%s" % (len(name), name, host.port.to_bytes(2, "big")))
            self.assertEqual(connection.recv(10)[:2], b"\5\0")
            self.assertEqual(ask(None, b"hello", connection), b"olleh")

    def test_remote_ports(self):
        self.connect(REMOTE_ONLY)
        forms = {"": ["127.0.0.1", "::1"], "localhost:": ["127.0.0.1", "::1"],
                 "*:": ["127.0.0.1", "127.0.0.2", "::1"], "0.0.0.0:": ["127.0.0.2"],
                 "127.0.0.3:": ["127.0.0.3"], "[::1]:": ["::1"],
                 "[::]:": ["::1", "127.0.0.1"]}
        with Host(reverse) as host:
            for form, addresses in forms.items():
                with self.subTest(form):
                    target = f"127.0.0.1:{host.port}"
                    port = int(self.ask_client("-O", "forward", "-R", f"{form}0:{target}").stdout)
                    for address in addresses:
                        self.assertEqual(ask((address, port), b"hello"), b"olleh")
                    self.ask_client("-O", "cancel", "-R", f"{form}0:{target}")
                    for address in addresses:
                        wait_for(lambda: not is_open((address, port)), "the end of the forward")

    def test_refusals(self):
        with Host(reverse) as host:
            self.connect(f"""
                PortForwardFilterTableV2 {{
                    {{ netmask 127.0.0.0/8, port {host.port}, access deny }}
                    {{ netmask 0.0.0.0/0, access allow }} }}""")
            def is_refused(target, reason):
                seen = len(self.daemon.log())
                client = self.ask_client("-W", target, input=b"hello")
                self.assertEqual((client.returncode, client.stdout), (255, b""), target)
                self.assertIn(reason, self.daemon.log()[seen:])

            for name in ("localhost", "127.0.0.1", "[::ffff:127.0.0.1]", "0.0.0.0"):
                is_refused(f"{name}:{host.port}", f":{host.port} rejected by filter 1")
            is_refused("localhost:1", "Connection refused")

            self.connect("""
                PortForwardFilterTableV2 {
                    { host localhost, access deny }
                    { netmask 0.0.0.0/0, access allow } }""")
            for name in ("localhost", "LOCALHOST", "localhost.", "neighbour.example", "127.0.0.1",
                         "127.1", "0", "2130706433", "0x7f.1"):
                is_refused(f"{name}:{host.port}", f":{host.port} rejected by filter 1")
            failure = self.ask_client("-O", "forward", "-R", "0:localhost:1")
            self.assertIn(b"failed", failure.stderr)

            self.connect(REMOTE_ONLY)
            is_refused(f"127.0.0.1:{host.port}", "Port forward access denied")
            if int(run("cat /proc/sys/net/ipv4/ip_unprivileged_port_start")) > 1:
                failure = self.ask_client("-O", "forward", "-R", "1:localhost:1")
                self.assertIn(b"failed", failure.stderr)

    def test_display(self):
        reader, writer = os.pipe()
        screen = subprocess.Popen(["Xvfb", "-displayfd", str(writer), "-nolisten", "tcp"],
                                  pass_fds=[writer], stderr=subprocess.DEVNULL)
        self.addCleanup(screen.wait, 20)
        self.addCleanup(screen.terminate)
        os.environ["DISPLAY"] = f":{os.read(reader, 10).decode().strip()}"
        for option, address in ("-X", "127.0.0.1"), ("-Y", "127.0.0.5"):
            self.log_in("X11AllowForwarding yes\nXAuthLocation xauth\n"
                        f"X11ListenAddresses {{ {address} }}")
            output = run(" ".join([*self.ssh, option, "127.0.0.1", "'echo $DISPLAY; xdpyinfo'"]))
            self.assertRegex(output, rf"^{address}:\d+.0\n(?s:.*)dimensions: ")

        for reason in ("X11ListenAddresses { 0.0.0.0, 127.0.0.1 }",  # no port is free at both
                       "XAuthLocation /nonexistent"):
            self.log_in(f"X11AllowForwarding yes\n{reason}")
            output = run(" ".join([*self.ssh, "-Y", "127.0.0.1", "'echo $DISPLAY'"]))
            self.assertEqual(output, "\n", reason)

    def test_sockets_of_agent_and_display_are_closed(self):
        self.log_in("X11AllowForwarding yes\nXAuthLocation /bin/true")
        programs = queue.Queue()
        with paramiko.SSHClient() as client:
            client.set_missing_host_key_policy(paramiko.AutoAddPolicy())
            client.connect("127.0.0.1", self.daemon.port, self.user.name, "secret",
                           allow_agent=False, look_for_keys=False)
            channel = client.get_transport().open_session()
            channel.request_x11(single_connection=True,
                                handler=lambda program, _: programs.put(program))
            sockets = f"/tmp/tervox-*/agent.{self.daemon.sessions()[0]}"
            others = set(glob.glob(sockets))
            for _ in range(2):  # the second request replaces the first
                channel.request_forward_agent(programs.put)
            channel.exec_command("echo $SSH_AUTH_SOCK $DISPLAY; read end; exec sleep 99")
            agent, display = channel.makefile().readline().split()
            self.assertEqual(set(glob.glob(sockets)) - others, {agent})

            address = ("127.0.0.1", 6000 + int(display.split(":")[1].split(".")[0]))
            with socket.create_connection(address) as program:
                program.sendall(b"hello")
                self.assertEqual(programs.get(timeout=20).recv(5), b"hello")
                self.assertFalse(is_open(address))
            channel.close()
            client.exec_command("true")[1].read()
            self.assertTrue(os.path.exists(agent))  # for the program, which goes on
        wait_for(lambda: not os.path.exists(os.path.dirname(agent)), "the end of the folder")

    def test_agent(self):
        self.log_in()
        with contextlib.ExitStack() as end:
            agent = f"{FOLDER}/agent"
            process = subprocess.Popen(["ssh-agent", "-D", "-a", agent], stdout=subprocess.DEVNULL)
            end.callback(process.wait, 20)
            end.callback(process.terminate)
            wait_for(lambda: os.path.exists(agent), "the agent")
            os.environ["SSH_AUTH_SOCK"] = agent
            run(f"ssh-add -q {tervox.make_key()}")
            command = "'ssh-add -L; ls -ld $(dirname $SSH_AUTH_SOCK)'"
            output = run(" ".join([*self.ssh, "-A", "127.0.0.1", command]))
            self.assertTrue(output.startswith(run("ssh-add -L")), output)
            self.assertRegex(output, f"\ndrwx------ .* {self.user.name} ")
            folder = output.split()[-1]
            wait_for(lambda: not os.path.exists(folder), "the end of the folder")


def get_owners(port, peer):
    """The UIDs that own the connection's socket at `port`. Other connections may share one port."""
    lines = map(str.split, run("cat /proc/net/tcp").split("\n")[1:-1])
    return [int(line[7]) for line in lines
            if line[1].endswith(f":{port:04X}") and line[2].endswith(f":{peer:04X}")]


def is_open(address):
    with contextlib.suppress(ConnectionRefusedError, ConnectionResetError):
        socket.create_connection(address).close()
        return True
    return False


if __name__ == "__main__":
    tervox.main()
