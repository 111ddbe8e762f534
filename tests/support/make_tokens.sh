#!/bin/sh
# make_tokens.sh FOLDER: SoftHSM tokens with the PIN 1234, for SOFTHSM2_CONF=FOLDER/softhsm2.conf.
# Each key NAME leaves NAME.key, NAME.pub and NAME.der there. In the order of the slots:
#
#   1  rsa (serial number 81FF10), and the certificates of the authorities one and two, which issued
#      each other's
#   2  nothing
#   3  p256 (02), p521 (03), dsa (04), bare (05), an RSA key without its public-key object,
#      and own (06), the key rsa in a certificate that it has signed itself
set -e
cd "$1"
mkdir tokens
echo "directories.tokendir = $1/tokens" > softhsm2.conf
export SOFTHSM2_CONF="$1/softhsm2.conf"
tool="pkcs11-tool --module /usr/lib/softhsm/libsofthsm2.so"

for label in a b c; do
  softhsm2-util --init-token --free --label $label --pin 1234 --so-pin 123456
done
set -- $($tool --list-slots | sed -n 's/.*token label *: //p')

curve() { openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:$2 -out $1.key; }
curve one P-256
curve two P-256
curve p256 P-256
curve p521 P-521
openssl genpkey -algorithm RSA -out rsa.key
openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out bare.key
openssl genpkey -genparam -algorithm DSA -pkeyopt pbits:1024 -pkeyopt qbits:160 -out group
openssl genpkey -paramfile group -out dsa.key

certify() { # NAME SUBJECT OPTION...
  name=$1 subject=$2
  shift 2
  openssl req -x509 -config /dev/null -days 2 -key $name.key -subj "$subject" -out new.pem "$@"
  mv new.pem $name.pem
  openssl x509 -in $name.pem -outform DER -out $name.der
}
certify one /CN=one
certify two /CN=two -CA one.pem -CAkey one.key
certify one /CN=one -CA two.pem -CAkey two.key
certify rsa "/C=US/O=Unit A, Lab/CN=ann" -CA one.pem -CAkey one.key -set_serial 0x81FF10
certify p256 /C=US -CA one.pem -CAkey one.key -sha384 -set_serial 2
certify p521 /CN=p521 -set_serial 3
certify dsa /CN=dsa -set_serial 4
certify bare /CN=bare -sha1 -set_serial 5
cp rsa.key own.key
certify own /CN=own -set_serial 6

put_certificate() { $tool --token-label $1 --pin 1234 --write-object $2.der --type cert --id $3; }
put_key() {
  softhsm2-util --import $2.key --token $1 --label $2 --id $3 --pin 1234
  put_certificate "$@"
  # Newer versions of ssh-keygen refuse DSA keys.
  openssl pkey -traditional -in $2.key -out traditional.key
  puttygen traditional.key -L > $2.pub
}
put_key $1 rsa 01
put_certificate $1 one 11
put_certificate $1 two 12
put_key $3 p256 02
put_key $3 p521 03
put_key $3 dsa 04
put_key $3 bare 05
put_key $3 own 06
$tool --token-label $3 --pin 1234 --delete-object --type pubkey --id 05
